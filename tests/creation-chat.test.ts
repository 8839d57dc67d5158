/*
 * Tests two of the chat's view modules in a real browser without the app around them. Both are
 * imported from the development server by source strings that run in the page, and the tests get
 * back plain data. One keeps the row being read in place while older rows are put above it; the
 * other turns a streamed reply into text. The list test needs its setup script first, since the
 * second script uses the globals that it leaves on window.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { developmentOrigin, openContext } from './support/app'

/** An empty page that can load the chat's view modules. */
async function openModules(): Promise<Page> {
  // The address is a picture, so no app starts, yet it shares the origin against which
  // import('/src/...') is resolved.
  const page = await (await openContext()).newPage()
  await page.goto(`${developmentOrigin()}/static/lumo-logo.png`)
  return page
}

/** 500 rows; those that a test puts above them have pictures that get their height late. */
const OPEN_LIST = `import('/src/features/create/chat/scroll/prepend-anchor.view.ts').then(({ prependView }) => {
  document.body.innerHTML = '<div id="area" style="height: 600px; overflow-y: auto">' +
    '<div class="create-chat-stream-content" data-prepend-epoch="1"><i id="marker" hidden></i></div></div>'
  const area = document.querySelector('#area')
  const content = area.firstElementChild
  const createRow = (index) => {
    const row = document.createElement('p')
    row.className = 'create-chat-row'
    row.textContent = '第' + index + '句 ' + '外婆说，那年的雪下得很大。'.repeat(1 + Math.abs(index) % 4)
    return row
  }
  for (let index = 0; index < 500; index += 1) content.append(createRow(index))
  const armed = []
  const page = { find: (id) => document.getElementById(id) }
  prependView({ page, call: (name, record) => name === 'onArmed' && armed.push(record.request) }).change('marker', 'marker')
  area.scrollTop = 4000.5
  const frame = () => new Promise(requestAnimationFrame)
  Object.assign(window, { area, content, createRow, armed, frame })
})`

/** How far the first row that can be seen strays while 50 rows are put above it in two steps. */
const PREPEND = `(async () => {
  await frame()
  const read = [...content.querySelectorAll('.create-chat-row')].find((row) => row.getBoundingClientRect().bottom > 0)
  const place = read.getBoundingClientRect().top
  let strayed = 0
  const look = async () => {
    await frame()
    await new Promise((resolve) => setTimeout(resolve))
    strayed = Math.max(strayed, Math.abs(read.getBoundingClientRect().top - place))
  }
  content.dataset.prependRequest = '7'
  await look()
  for (const from of [-25, -50]) {
    const rows = Array.from({ length: 25 }, (_, index) => createRow(from + index))
    content.prepend(...rows)
    await look()
    rows[3].style.height = '333.3px'
    await look()
  }
  content.dataset.prependRevision = '1'
  content.dataset.prependRequest = '0'
  for (let frames = 0; frames < 5; frames += 1) await look()
  return { strayed, armed, moved: area.scrollTop > 6000 }
})()`

it('leaves the row that somebody reads where it is while older ones arrive above it', async () => {
  const page = await openModules()
  // Resolves once the module is loaded and 500 rows stand in a box 600 pixels high, scrolled to
  // 4000.5.
  await page.evaluate(OPEN_LIST)
  const { strayed, ...rest } = (await page.evaluate(PREPEND)) as { strayed: number }
  // The view has to report request 7 once and must not report the closing 0. Moved means that
  // scrollTop went past 6000: the box scrolled along with the growth above instead of leaving the
  // reader at the old offset.
  expect(rest).toEqual({ armed: [7], moved: true })
  // The largest shift seen after any step, including the rows that grow to 333.3 pixels late. One
  // pixel is allowed for rounding.
  expect(strayed).toBeLessThanOrEqual(1)
})

it('reads a reply whose characters the network has cut in two', async () => {
  // In UTF-8 'data: ' takes six bytes and 外 takes three, so a cut after eight leaves two thirds of
  // that character in the first piece.
  const bytes = Buffer.from('data: 外婆\n\n')
  const server = createServer((_request, response) => {
    // The page comes from another port, so without the CORS header the browser would refuse to
    // hand over the reply.
    response.writeHead(200, { 'content-type': 'text/event-stream', 'access-control-allow-origin': '*' })
    response.write(bytes.subarray(0, 8))
    // The pause makes the halves arrive as separate reads; sent together they might be joined and
    // the cut would vanish.
    setTimeout(() => response.end(bytes.subarray(8)), 200)
  }).listen(0)
  onTestFinished(() => void server.close())
  const page = await openModules()
  const url = `http://localhost:${(server.address() as AddressInfo).port}/`
  // push returns the new length, which is never zero here, so the condition comes down to the
  // name: text is collected until a status arrives, and that ends the promise.
  const told = await page.evaluate(
    `import('/src/features/create/chat/stream/chat-sse-bridge.view.ts').then(({ createChatSseBridge }) => new Promise((resolve) => {
      const told = []
      const call = (name, { text, status }) => told.push(text ?? status) && name === 'onSseStatus' && resolve(told)
      createChatSseBridge({ call }).change('tickets', [{ requestId: 'r', url: '${url}', method: 'GET', headers: {}, generation: 1 }])
    }))`,
  )
  // The two bytes of 外 are held back until the third arrives. Decoding each piece alone would
  // yield replacement characters.
  expect(told).toEqual(['data: ', '外婆\n\n', 200])
})
