import { vi } from 'vitest'
import { pageNavigator } from '@/platform/page-host/host'
import { closePageSetups } from './page-setup'

/** A page in the hands of somebody who presses anything. */
export interface WalkedPage {
  /** All that is offered, the likeliest first. */
  presses(): (() => unknown)[]
  /** Their user reads what it shows. */
  look?(): void
  /** Money is asked for here. */
  sells(): boolean
  /** Nothing but the way back is offered. */
  isStuck?(): boolean
  /** Shows something that is nobody else's business. */
  isPrivate(): boolean
  show(): void
  hide(): void
  close(): void
}

export interface PageWalk {
  /** Where a walk begins, and where it leads back to from pages that aren't part of it. */
  start(): WalkedPage
  pageFor(url: string): WalkedPage | null
}

/** The pages as their user walks through them. A wallet that covers the app hides the one on top. */
export function walkPages({ start, pageFor }: PageWalk) {
  let stack: WalkedPage[] = [start()]
  /** Of another window. */
  let hiddenStack: WalkedPage[] = []
  const top = (): WalkedPage => stack.at(-1) ?? start()

  function closeTop(): void {
    stack.pop()?.close()
  }
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    if (call.kind === 'back') {
      if (stack.length === 1) return { ok: false, reason: 'failed' }
      closeTop()
      top().show()
      return { ok: true }
    }
    if (call.kind === 'navigate') top().hide()
    else closeTop()
    const page = pageFor(call.url)
    if (page) stack.push(page)
    else {
      while (stack.length > 1) closeTop()
      if (stack.length === 0) stack.push(start())
      else top().show()
    }
    return { ok: true }
  })
  const follow = (): void => (document.hidden ? top().hide() : top().show())
  document.addEventListener('visibilitychange', follow)

  return {
    top,
    /** As after a kill. */
    restart(first = start): void {
      closePageSetups()
      stack = [first()]
      hiddenStack = []
    },
    /** To a second window of the same browser, and back. */
    changeWindow(): void {
      top().hide()
      ;[stack, hiddenStack] = [hiddenStack, stack]
      if (stack.length === 0) stack.push(start())
      else top().show()
    },
    hasOtherWindow: () => hiddenStack.length > 0,
    close: () => document.removeEventListener('visibilitychange', follow),
  }
}
