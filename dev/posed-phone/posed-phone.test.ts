/*
 * Checks the posed phone's links, address, back swipe and keyboard, and the range answers for
 * videos, through return values and dispatched DOM events. Each test builds just the module it
 * needs from an address or a query. What tests share, such as the history, the document and the
 * clock, is put back in onTestFinished, which also runs when an expectation fails.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { cutRange } from '../media-range'
import { poseKeyboard } from './keyboard'
import { poseLinks } from './links'
import { addressForPose, poseFromQuery } from './pose'
import { poseSwipeBack } from './swipe-back'

/**
 * A URL has the pathname, search and hash that addressForPose reads, but not a Location's methods,
 * hence the cast.
 */
const locationOf = (url: string): Location => new URL(url, 'http://localhost:5173') as unknown as Location

// Keys that choose the device are left out of the link, and the rest keeps its percent-encoding.
// The last row has a page behind the "#" too, but its history state makes the link empty.
it.each([
  ['/?phone=ios#/pages/consume/drama-detail?id=9', null, 'pages/consume/drama-detail?id=9'],
  ['/pages/consume/drama-detail?phone=ios&id=%E9%9B%A8&as=linwan', null, 'pages/consume/drama-detail?id=%E9%9B%A8'],
  ['/?as=linwan#/pages/consume/home', null, ''],
  ['/?as=linwan', null, ''],
  ['/#/pages/consume/drama-detail?id=9', { entryNumber: 2 }, ''],
])('hands over the link of %s (entry %j) as "%s"', (url, historyState, link) => {
  expect(poseLinks(locationOf(url), historyState).module.latest()).toBe(link)
})

it('keeps the device when the page of a shared link moves behind the "#"', () => {
  // "phone=ios" goes before the "#", while "id=9" stays with the path.
  const address = addressForPose(locationOf('/pages/consume/drama-detail?phone=ios&id=9'))
  expect(address).toBe('/?phone=ios#/pages/consume/drama-detail?id=9')
})

it('tells the app of a link that arrives while it runs', () => {
  const { module, open } = poseLinks(locationOf('/'), null)
  const received: string[] = []
  const stop = module.onNewLink(() => received.push(module.latest()))
  open('lumo://pages/me/settings')
  stop()
  open('lumo://pages/me/about')
  expect(received).toEqual(['lumo://pages/me/settings'])
})

it('goes back once with each swipe, also when what it began on has gone', () => {
  const goBack = vi.spyOn(history, 'back').mockReturnValue()
  history.replaceState({ number: 1 }, '')
  const swipeBack = poseSwipeBack()
  const row = document.body.appendChild(document.createElement('p'))
  onTestFinished(() => {
    swipeBack.set('none')
    history.replaceState(null, '')
    goBack.mockRestore()
  })
  const tell = (name: string, clientX: number, touches: number) => {
    const finger = { identifier: 0, clientX, clientY: 400 }
    // As with real touches, a lifted finger is missing from touches but still listed in
    // changedTouches.
    const lists = { touches: [finger].slice(0, touches), changedTouches: [finger] }
    row.dispatchEvent(Object.assign(new Event(name, { bubbles: true }), lists))
  }
  // A touchend goes to the element where the touch began. In the second round that row has left
  // the document, so the event no longer bubbles up to it.
  for (const leave of [() => {}, () => row.remove()]) {
    // Without this, the second swipe would be counted together with the first.
    goBack.mockClear()
    tell('touchstart', 8, 1)
    leave()
    tell('touchend', 200, 0)
    expect(goBack).toHaveBeenCalledOnce()
  }
})

it('keeps the keyboard open from one text field to the next', () => {
  vi.useFakeTimers()
  document.body.innerHTML = '<input><textarea></textarea><button></button>'
  const pose = poseFromQuery(new URLSearchParams('phone=ios&keyboard=touch'))
  const stage = { setInk: () => {}, closeSplash: () => {}, showBars: () => {}, dim: () => {}, showKeyboard: () => {} }
  const heights: number[] = []
  const keyboard = poseKeyboard(pose, stage)
  onTestFinished(() => {
    keyboard.takeAway()
    vi.useRealTimers()
    document.body.replaceChildren()
  })
  keyboard.module.onHeight((height) => heights.push(height))
  for (const name of ['input', 'textarea', 'button']) {
    document.querySelector<HTMLElement>(name)?.focus()
    vi.advanceTimersByTime(100)
  }
  // 300 is the pose's keyboardHeight, told at the input; the textarea adds nothing, and the button
  // closes with 0.
  expect(heights).toEqual([300, 0])
})

// Ten bytes have positions 0 to 9, and both ends of a range count: 2-4 is three bytes. An end of
// 99 is cut to 9, but a start at 10 is past the end and gives 416.
it.each([
  ['bytes=2-4', 206, 'bytes 2-4/10', '234'],
  ['bytes=7-', 206, 'bytes 7-9/10', '789'],
  ['bytes=-3', 206, 'bytes 7-9/10', '789'],
  ['bytes=8-99', 206, 'bytes 8-9/10', '89'],
  ['bytes=10-', 416, 'bytes */10', ''],
  [null, 200, null, '0123456789'],
])('answers %s of a video', async (range, status, contentRange, text) => {
  const piece = await cutRange(new Response('0123456789'), range)
  expect([piece.status, piece.headers.get('Content-Range'), await piece.text()]).toEqual([status, contentRange, text])
})
