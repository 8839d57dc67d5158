// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { expect, it } from 'vitest'
import { commentsPageSchema, ownCommentsSchema, type CommentItem } from '@/features/consume/comments/comment-records'
import { decode } from '@/lib/decode'
import { answer } from './index'

/** A back end of its own, where this person is signed in. */
async function openService(name: string) {
  // The random id keeps the tests out of each other's data. The object is filled in further below,
  // and ask copies it at each call, so later requests carry the token.
  const headers: Record<string, string> = { 'x-service-world': randomUUID() }
  const ask = async (method: string, path: string, content?: object) => {
    const body = content && JSON.stringify(content)
    const type = body && { 'content-type': 'application/json' }
    const request = new Request(`http://localhost${path}`, { method, body, headers: { ...headers, ...type } })
    const { data, error } = (await (await answer(request, { isLocal: true })).json()) as {
      data: unknown
      error?: { code: string }
    }
    // A refusal comes back as its bare code, so a test can compare it like any other result.
    return error?.code ?? data
  }
  // Decoding makes a page of the wrong shape fail in whichever test reads it.
  const list = async (query: Record<string, string>) =>
    decode(
      commentsPageSchema,
      await ask('GET', `/api/v1/comments?${new URLSearchParams({ release_id: 'r1', ...query })}`),
    )
  // The sign-in gives only a refresh token, which has to be exchanged for an access token before
  // anything else can be asked as this person.
  const { refreshToken } = (await ask('GET', `/dev/sign-in?as=${name}`)) as { refreshToken: string }
  const tokens = await ask('POST', '/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  headers.Authorization = `Bearer ${(tokens as { accessToken: string }).accessToken}`
  const readAll = async (query: Record<string, string>): Promise<CommentItem[]> => {
    const { items, nextCursor } = await list(query)
    // Follows the cursor until it is null and keeps the order of the pages.
    return nextCursor ? [...items, ...(await readAll({ ...query, cursor: nextCursor }))] : items
  }
  return { ask, list, readAll }
}

const ROOTS = { kind: 'basic', root_only: 'true' }

it('has the same lively comments under a release after every restart', async () => {
  // Two services with different world ids stand for the time before and after a restart.
  const [one, other] = [await openService('linwan'), await openService('linwan')]
  const roots = await one.readAll(ROOTS)
  expect(await other.readAll(ROOTS)).toEqual(roots)
  expect(roots.length).toBeGreaterThan(20)
  expect(new Set(roots.map(({ body }) => body)).size).toBe(roots.length)
  const threads = await Promise.all(roots.map(({ commentId }) => one.readAll({ thread_root_id: commentId })))
  // A thread is listed without its root, so its length has to equal the root's replyCount.
  expect(threads.map((replies) => replies.length)).toEqual(roots.map(({ replyCount }) => replyCount))
  const everything = [...roots, ...threads.flat()]
  // The total counts replies as well, even though the query asks for roots only.
  expect((await one.list(ROOTS)).total).toBe(everything.length)
  expect(everything.some(({ isWorkAuthor }) => isWorkAuthor)).toBe(true)
  const { items, reviewStats } = await one.list({ kind: 'drama_review' })
  // Holds only as long as the reviews fit on one page, since no cursor is followed here.
  expect(reviewStats?.reviewCount).toBe(items.length)
})

it('keeps what is said: first in its list, found by its id, and among the own', async () => {
  const { ask, list } = await openService('xiaoman')
  const [root] = (await list(ROOTS)).items
  const say = (body: string, parentId?: string) =>
    ask('POST', '/api/v1/comments', { release_id: 'r1', body, kind: 'basic', parent_id: parentId })
  const { commentId } = (await say('同感', root?.commentId)) as { commentId: string }
  expect((await list({ thread_root_id: root?.commentId ?? '' })).items[0]).toMatchObject({ commentId, isOwn: true })
  const focus = await list({ focus_comment_id: commentId })
  // Focusing on a reply brings its root first, so that the reply can be shown in its thread.
  expect(focus.items.map((item) => item.commentId)).toEqual([root?.commentId, commentId])
  expect(await say('加微信看全集')).toMatchObject({ state: 'hidden' })
  // Only the visible reply may raise the count by one. The hidden comment was a root of its own,
  // so it would stand first here if it were listed.
  expect((await list(ROOTS)).items[0]).toEqual({ ...root, replyCount: (root?.replyCount ?? 0) + 1 })
  const own = decode(ownCommentsSchema, await ask('GET', '/api/v1/comments/mine?limit=2'))
  // Sorted because the order of the two isn't the point here.
  expect(own.items.map(({ state }) => state).sort()).toEqual(['hidden', 'visible'])
  expect(await say('谁在？', 'nobody')).toBe('invalid_comment_thread')
})

it('hides the comments of somebody who was blocked for one', async () => {
  const { ask, readAll } = await openService('anuo')
  // Skips the viewer's own comments, as the block is meant for somebody else.
  const first = (await readAll(ROOTS)).find(({ isOwn }) => !isOwn)
  await ask('PUT', `/api/v1/comments/block-author/r1?comment_id=${first?.commentId}`)
  // Reads every page again, since the blocked person may have opened more than one conversation.
  const authors = (await readAll(ROOTS)).map(({ authorUserId }) => authorUserId)
  expect(authors).not.toContain(first?.authorUserId)
})

it('lists everybody else to whoever blocks somebody, says something and reads on', async () => {
  const { ask, list, readAll } = await openService('anuo')
  // This cursor is taken before the list changes and used after it. The block removes entries and
  // the new comment adds one in front, so a cursor that merely counted places could skip somebody.
  const { items: first, nextCursor: cursor } = await list({ ...ROOTS, limit: '10' })
  const blocked = first.find(({ isOwn }) => !isOwn)
  await ask('PUT', `/api/v1/comments/block-author/r1?comment_id=${blocked?.commentId}`)
  await ask('POST', '/api/v1/comments', { release_id: 'r1', body: '同感', kind: 'basic' })
  const read = new Set([...first, ...(await readAll({ ...ROOTS, cursor: cursor ?? '' }))].map((one) => one.commentId))
  const [own, ...others] = await readAll(ROOTS)
  // The list read afresh serves as the measure: apart from the new comment, whatever it holds must
  // have been met while reading on. Ids go into a set, so a comment met twice doesn't matter.
  expect([own?.body, others.filter(({ commentId }) => !read.has(commentId))]).toEqual(['同感', []])
})
