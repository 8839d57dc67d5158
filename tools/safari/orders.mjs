// Opens the window and takes orders for it: JavaScript that is posted here and may call all functions in `orders`.
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { createInterface } from 'node:readline'
import { text as readText } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { findByName, moveFinger } from './in-page.mjs'

const USUAL_PORT = 4870
const PATIENCE_MS = 30_000
/** What the page, or the input method, takes to follow a finger or a key. Neither tells when it is done. */
const REACTION_MS = 500

/** Tries until there is a result. */
async function insist(attempt, complaint) {
  const endMs = Date.now() + PATIENCE_MS
  while (Date.now() < endMs) {
    const result = await attempt()
    if (result) return result
    await sleep(100)
  }
  throw new Error(complaint)
}

async function findFreePort() {
  const server = createServer().listen(0, 'localhost')
  await once(server, 'listening')
  const { port } = server.address()
  server.close()
  return port
}

const driverPort = await findFreePort()
const driver = spawn('WebKitWebDriver', [`--port=${driverPort}`], { stdio: ['ignore', 'inherit', 'pipe'] })
process.on('exit', () => driver.kill())
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit())

// Here comes what pages write to their console, but also, with each film, that there is no desktop to keep awake.
createInterface({ input: driver.stderr }).on('line', (line) => {
  if (line && !line.includes('D-Bus')) console.log(line)
})

/** Sends one of the commands listed at https://www.w3.org/TR/webdriver2/#endpoints */
async function command(method, path, body) {
  const reply = await fetch(`http://localhost:${driverPort}${path}`, { method, body: body && JSON.stringify(body) })
  const { value } = await reply.json()
  if (!reply.ok) throw new Error(value.message || value.error)
  return value
}

await insist(() => command('GET', '/status').catch(() => null), 'WebKitWebDriver does not answer')
const binary = fileURLToPath(new URL('window.py', import.meta.url))
const capabilities = { alwaysMatch: { 'webkitgtk:browserOptions': { binary } } }
const { sessionId } = await command('POST', '/session', { capabilities })
const page = `/session/${sessionId}`

/** Real keys, which pass through the input method. */
async function pressKeys(...options) {
  await promisify(execFile)('xdotool', options)
  await sleep(REACTION_MS)
}

const orders = {
  sleep,
  /** Opens an address and waits until it has loaded. */
  open: (url) => command('POST', `${page}/url`, { url }),
  /** Runs a function in the page. It sees nothing of the order but its arguments. */
  run: (task, ...args) => command('POST', `${page}/execute/sync`, { script: `return (${task})(...arguments)`, args }),
  text: () => orders.run(() => document.body.innerText),
  /** Taps what has this text, label or placeholder, as soon as it is there. */
  async tap(name) {
    const element = await insist(() => orders.run(findByName, name), `There is no ${name} to tap`)
    const [id] = Object.values(element)
    await command('POST', `${page}/element/${id}/click`, {})
    await sleep(REACTION_MS)
  },
  /** Draws a finger over the screen, which is 390 wide and 844 high. */
  async swipe(fromX, fromY, toX, toY) {
    await orders.run(moveFinger, fromX, fromY, toX, toY)
    await sleep(REACTION_MS)
  },
  type: (letters) => pressKeys('type', '--delay', '100', letters),
  /** Presses `space`, `Return`, `BackSpace`, `Left`, `ctrl+a` … */
  press: (key) => pressKeys('key', key),
  /** Takes a picture of the page and returns where it lies until the end. */
  async picture() {
    const file = `${tmpdir()}/${Date.now()}.png`
    await writeFile(file, await command('GET', `${page}/screenshot`), 'base64')
    return file
  },
}

const AsyncFunction = (async () => {}).constructor

const server = createServer(async (request, response) => {
  try {
    const order = new AsyncFunction(...Object.keys(orders), await readText(request))
    const result = await order(...Object.values(orders))
    response.end(`${typeof result === 'string' ? result : (JSON.stringify(result) ?? '')}\n`)
  } catch (error) {
    response.writeHead(500).end(`${String(error)}\n`)
  }
})
server.once('error', () => server.listen(0, 'localhost'))
server.on('listening', () => {
  console.log(`Ready. Takes orders on port ${server.address().port}. To end it: kill ${process.pid}`)
})
server.listen(USUAL_PORT, 'localhost')
