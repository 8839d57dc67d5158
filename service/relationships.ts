import { everybody } from './audience'
import { success } from './replies'
import { signedIn, type Routes } from './router'

export const relationshipRoutes: Routes = {
  /** Everybody here is friends with everybody. */
  'GET /api/v1/relationships': signedIn(({ world, url, account }) => {
    const number = (name: string, fallback: number): number =>
      Math.max(1, Number(url.searchParams.get(name)) || fallback)
    const [page, pageSize] = [number('page', 1), number('pageSize', 20)]
    const query = url.searchParams.get('query') ?? ''
    const friends = everybody.filter(({ userId, name }) => userId !== account.userId && name.includes(query))
    const items = friends.slice((page - 1) * pageSize, page * pageSize).map(({ userId, name, bio }) => ({
      userId,
      displayName: name,
      bio,
      avatarUrl: world.accounts.get(userId)?.avatarUrl ?? null,
      relationshipState: 'friends',
      canFollowBack: false,
    }))
    return success({ items, page, total: friends.length, hasMore: page * pageSize < friends.length })
  }),
}
