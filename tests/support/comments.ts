/*
 * Stands in for the comment server and mounts a comment sheet, so that a test can drive the sheet
 * through its buttons and text field. A stubbed `fetch` records each call and turns the test's
 * reply into a response or a thrown error. The sheet gets its properties from one shared ref, and
 * the events it emits are collected in `heard`. The stub has to be in place before a sheet that
 * loads on mounting is opened.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, h, nextTick, shallowRef, type Component } from 'vue'
import { vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { PageStack, relaunchPage, startPageHost } from '@/platform/page-host'

export interface CommentCall {
  method: string
  path: string
  query: Record<string, string>
  body: Record<string, unknown>
}

/** What the server answers: data, a failure's code, or a broken connection. */
export type CommentReply = { data: unknown } | { error: string; status?: number } | 'lost'

/**
 * `changes` is spread last and so wins over the defaults. The release `r1` is also the one that
 * `openCommentsSheet` shows by default.
 */
export const sampleComment = (commentId: string, changes: object = {}) => ({
  commentId,
  releaseId: 'r1',
  kind: 'basic',
  body: `说${commentId}`,
  authorLabel: `人${commentId}`,
  rating: null,
  createdAt: '2026-03-07T01:05:00Z',
  ...changes,
})

/**
 * `total` counts the given items, so a first page of many needs its own: two items with `{ total:
 * 30, nextCursor: 'c' }` tell of 28 more.
 */
export const commentsPage = (items: readonly object[], changes: object = {}): CommentReply => ({
  data: { items, nextCursor: null, asOf: '2026-12-22T08:00:00Z', total: items.length, ...changes },
})

export function openCommentServer(answer: (call: CommentCall) => CommentReply | Promise<CommentReply>) {
  const calls: CommentCall[] = []
  const server = { calls, answer }
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    // `new URL` without a base throws on a relative address. Of a query key that is repeated, only
    // the last value is kept.
    const { pathname: path, searchParams } = new URL(url)
    const body = JSON.parse((init.body as string | undefined) ?? '{}') as Record<string, unknown>
    const call = { method: init.method ?? 'GET', path, query: Object.fromEntries(searchParams), body }
    // Recorded before the answer is awaited, so calls that fail or still hang are counted too.
    calls.push(call)
    // Read from `server` at every call, so a test can assign another `answer` midway.
    const reply = await server.answer(call)
    if (reply === 'lost') throw new TypeError('Failed to fetch')
    if ('data' in reply) return new Response(JSON.stringify(reply))
    const { error, status = 400 } = reply
    return new Response(JSON.stringify({ error: { code: error, message: error } }), { status })
  })
  return server
}

/** Mounts a sheet in a page of its own, with properties that can change. */
export async function openCommentsSheet(sheet: Component, first: Record<string, unknown>) {
  // A shallow ref notices only a new object, so changes must replace the whole value.
  const props = shallowRef({ visible: true, releaseId: 'r1', backRequest: 0, ...first })
  const heard: string[] = []
  const hear = (event: string) => () => void heard.push(event)
  let isClosed = false
  const Page = defineComponent(
    () => () => !isClosed && h(sheet, { ...props.value, onClose: hear('close'), onLoginRequired: hear('login') }),
  )
  startPageHost({ pages: () => () => Promise.resolve({ default: Page }), hooks: {} })
  const page = mount(PageStack, { attachTo: document.body })
  await relaunchPage('/pages/consume/player')
  const find = (name: string) => {
    const named = page
      .findAll('button')
      .filter((button) => [button.attributes('aria-label'), button.text()].includes(name))
    if (!named[0]) throw new Error(`No button "${name}" in: ${page.text()}`)
    return named[0]
  }
  return {
    page,
    heard,
    has: (text: string) => page.text().includes(text),
    tap: (name: string) => find(name).trigger('click'),
    async set(changes: Record<string, unknown>): Promise<void> {
      props.value = { ...props.value, ...changes }
      await nextTick()
    },
    async back(): Promise<void> {
      // Counts up, so that a second request differs from the first: 0, 1, 2.
      props.value = { ...props.value, backRequest: props.value.backRequest + 1 }
      await nextTick()
    },
    async write(text: string): Promise<void> {
      await page.get('textarea').setValue(text)
    },
    /** What stands in the composer, or its placeholder. */
    composer: () => find('写评论').text(),
    /** The comments in their order. */
    shown: () => page.findAll('.comment__text').map((body) => body.text()),
    /** The page stays open in the host that all tests share, but empty. */
    close(): void {
      isClosed = true
      page.unmount()
    },
  }
}

export function signIn(name = 'ana'): void {
  getConsumerSession().setSession({ accessToken: name })
  getAccountState().login(name)
}

export { signOut } from './account-app'
