/*
 * Starts an old Chromium with a profile of its own, finds the socket of its page and drives that
 * page with numbered JSON messages. Reading, waiting and tapping all come down to evaluating
 * expressions in the page, and touches and text are sent as input events. Browser, profile and
 * socket are cleared away by hooks of the running test, so this has to be called within one.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import { unpackOldChromium } from '../../tools/chromium'

/**
 * Either the reply to a command, with its id and a result or an error, or an event, with a method
 * and no id.
 */
interface Answer {
  id?: number
  method?: string
  result?: unknown
  error?: { message: string }
}

/**
 * An expression that throws still gets a successful reply, with the exception beside the result.
 * The check for protocol errors therefore doesn't notice it, and the reader has to look for
 * itself.
 */
interface Evaluation {
  result: { value?: unknown }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}

/** Opens a page in Chromium 91. Playwright drives none that is so old, so this speaks the browser's own protocol. */
export async function openOldPhone(address: string, startScript: string) {
  const send = await connect(await startBrowser())
  // All of this has to come before the navigation: otherwise the first request would lack its
  // world, the start script would miss the first document, and errors during loading could go
  // unreported.
  await send('Runtime.enable')
  await send('Network.enable')
  await send('Network.setExtraHTTPHeaders', { headers: { 'x-service-world': randomUUID() } })
  await send('Page.enable')
  await send('Page.addScriptToEvaluateOnNewDocument', { source: startScript })
  const screen = { width: 390, height: 844, deviceScaleFactor: 1, mobile: true }
  await send('Emulation.setDeviceMetricsOverride', screen)
  await send('Emulation.setTouchEmulationEnabled', { enabled: true })
  await send('Page.navigate', { url: address })

  /** What an expression gives in the page. */
  async function read(expression: string): Promise<unknown> {
    // By value, the result comes as plain data instead of a handle to an object in the page. A
    // promise is awaited first.
    const options = { expression, returnByValue: true, awaitPromise: true }
    const { result, exceptionDetails: failure } = (await send('Runtime.evaluate', options)) as Evaluation
    if (failure) throw new Error(failure.exception?.description ?? failure.text)
    return result.value
  }

  return {
    read,
    waitFor: (expression: string) => expect.poll(() => read(expression), { message: expression }).toBeTruthy(),
    /** Taps what this selector finds, once nothing lies over it. */
    async tap(selector: string): Promise<void> {
      // The function travels as source text, so it must not use anything from this module.
      // Stringifying the selector also escapes the quotes in it.
      const place = `(${findPlace.toString()})(${JSON.stringify(selector)})`
      await expect.poll(() => read(place), { message: `tap ${selector}` }).toBeTruthy()
      // The poll keeps no value, so the place is read once more, just before the touch.
      const touchPoints = [await read(place)]
      // Without a pause between them, which could make it a long press.
      await Promise.all([
        send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints }),
        send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] }),
      ])
    },
    /** Into the field that has the focus. */
    type: (text: string) => send('Input.insertText', { text }),
  }
}

/** Runs in the page. While pages move, a tap would miss. */
function findPlace(selector: string): { x: number; y: number } | undefined {
  if (document.querySelector('.page-stack.is-changing')) return undefined
  for (const element of document.querySelectorAll(selector)) {
    const box = element.getBoundingClientRect()
    const place = { x: box.x + box.width / 2, y: box.y + box.height / 2 }
    // A box at x 100 with a width of 80 is tried at 140. The topmost element there may be the one
    // sought or something inside it. Anything else covers it, and outside the window there is
    // none, so the next match is tried.
    if (element.contains(document.elementFromPoint(place.x, place.y))) return place
  }
  return undefined
}

/** Gives the address at which its only page is spoken to. */
async function startBrowser(): Promise<string> {
  const { executablePath, env } = await unpackOldChromium()
  const profile = await mkdtemp(join(tmpdir(), 'old-phone-'))
  // With port 0 the browser picks a free port, so several can run side by side. It writes its
  // choice into the profile, where it is read below.
  const options = ['--headless', '--no-sandbox', '--disable-gpu', '--mute-audio', '--remote-debugging-port=0']
  // As in the web view of the app, films may start with their sound.
  options.push('--autoplay-policy=no-user-gesture-required', `--user-data-dir=${profile}`)
  const browser = spawn(executablePath, options, { env, stdio: 'ignore' })
  onTestFinished(async () => {
    // Listening starts before the kill, so the exit can't be missed. The profile goes only after
    // that, as a living browser would still write into it.
    const hasEnded = once(browser, 'exit')
    browser.kill('SIGKILL')
    await hasEnded
    await rm(profile, { recursive: true, force: true, maxRetries: 5 })
  })
  const findPage = async (): Promise<string | undefined> => {
    const [port] = (await readFile(join(profile, 'DevToolsActivePort'), 'utf8')).split('\n')
    const pages = (await (await fetch(`http://localhost:${port}/json`)).json()) as { webSocketDebuggerUrl: string }[]
    return pages[0]?.webSocketDebuggerUrl
  }
  // Until the file is there and the port answers, the attempt rejects. That counts as not yet, and
  // it is tried again for up to 30 seconds.
  return vi.waitUntil(() => findPage().catch(() => undefined), { timeout: 30_000 })
}

async function connect(address: string) {
  const socket = new WebSocket(address)
  const waiting = new Map<number, (answer: Answer) => void>()
  const errors: string[] = []
  socket.on('message', (text: Buffer) => {
    const answer = JSON.parse(text.toString()) as Answer
    // Ids begin at 1, because 0 would be taken for an event here.
    if (answer.id) waiting.get(answer.id)?.(answer)
    else if (answer.method === 'Runtime.exceptionThrown') errors.push(text.toString())
  })
  onTestFinished(() => {
    socket.terminate()
    expect(errors).toEqual([])
  })
  await once(socket, 'open')
  let lastId = 0
  return async (method: string, params: object = {}): Promise<unknown> => {
    const id = (lastId += 1)
    socket.send(JSON.stringify({ id, method, params }))
    // The resolver is entered right after sending, in the same turn, so no answer can arrive
    // before it.
    const { result, error } = await new Promise<Answer>((resolve) => waiting.set(id, resolve))
    if (error) throw new Error(`${method}: ${error.message}`)
    return result
  }
}
