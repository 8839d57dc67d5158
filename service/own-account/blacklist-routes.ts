/*
 * Lists the people a user has blocked, page by page, and lifts a block. Both routes rely on the
 * keys of `world.blocks` having the form "blocker blocked", with a single space between the two
 * ids.
 */
import { success } from '../replies'
import { signedIn, type Routes } from '../router'
import type { World } from '../world'

/** Whom somebody has blocked, the newest first, with the minute when they did. */
const blockedBy = ({ blocks, accounts }: World, userId: string) =>
  [...blocks].reverse().flatMap(([pair, atMs]) => {
    const [one, other = ''] = pair.split(' ')
    // Blocks made by others, and blocked accounts that no longer exist, are left out.
    const person = one === userId ? accounts.get(other) : undefined
    // Shifts the time by eight hours before printing it as UTC, which gives the clock time of
    // UTC+8: 20:30 UTC becomes 04:30 on the next day.
    const blockedAt = new Date(atMs + 8 * 3_600_000).toISOString().slice(0, 16).replace('T', ' ')
    return person ? [{ userId: other, displayName: person.name, avatarUrl: person.avatarUrl ?? null, blockedAt }] : []
  })

export const blacklistRoutes: Routes = {
  'GET /api/v1/privacy/blacklist': signedIn(({ world, account, url: { searchParams } }) => {
    const [page, pageSize] = ['page', 'pageSize'].map((name) => Math.max(1, Number(searchParams.get(name)) || 1))
    const all = blockedBy(world, account.userId)
    const [size, number] = [pageSize ?? 50, page ?? 1]
    // Pages count from 1: page 2 with 20 a page takes entries 20 to 39. A page past the end is
    // empty.
    const items = all.slice((number - 1) * size, number * size)
    return success({ items, page: number, pageSize: size, total: all.length, hasMore: number * size < all.length })
  }),
  'DELETE /api/v1/privacy/blacklist/:userId': signedIn(({ world, account, params }) => {
    const userId = decodeURIComponent(params.userId ?? '')
    // The key starts with the caller's id, so only their own block is lifted. Doing it twice gives
    // the same answer.
    world.blocks.delete(`${account.userId} ${userId}`)
    return success({ userId, blocked: false })
  }),
}
