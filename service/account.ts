/*
 * Serves a signed-in person's own account data, a search over profiles, and the page of one
 * person. Only the first insists on a session. The other two look for one and go on without it, so
 * their answers depend on who asks. Blocks and privacy shape both: the search leaves people out or
 * empties their texts, while the page refuses with 404 or 403.
 */
import type { accountReplySchema, profileReplySchema } from '@/features/account/profile-decode'
import type { ProfileSearchPage } from '@/features/consume/content/profile-search'
import { describeCard } from './catalogue/cards'
import { ownerIdOf, works } from './catalogue/works'
import { isCreator } from './creators'
import { mayVisit } from './own-account/privacy'
import { countRelations, isBlocked, relationshipOf } from './relationships'
import { Refusal, success, type Reply } from './replies'
import { signedIn, type Routes } from './router'
import { findSession } from './sessions'
import { passTime } from './social/plans'

/**
 * The mask on the phone number keeps three digits, hides four and leaves the rest, so 12345678901
 * is told as 123****8901.
 */
export const accountRoutes: Routes = {
  'GET /api/v1/auth/me': signedIn(({ world, account }) =>
    success<Reply<typeof accountReplySchema>>({
      userId: account.userId,
      publicUserId: account.publicUserId,
      defaultNickname: account.name,
      isCreator: isCreator(world, account),
      phoneMasked: account.phone.replace(/^(\d{3})\d{4}/, '$1****'),
      passwordConfigured: account.hasPassword,
    }),
  ),

  'GET /api/v1/profiles/search': ({ world, request, url: { searchParams } }) => {
    const viewerId = findSession(world, request)?.userId ?? ''
    const [text, tag] = [searchParams.get('q')?.toLowerCase() ?? '', searchParams.get('tag')]
    // A limit that is missing, zero or not a number becomes 20, and such a cursor becomes 0.
    const limit = Number(searchParams.get('limit')) || 20
    const start = Number(searchParams.get('cursor')) || 0
    const people = [...world.accounts.values()].filter(({ userId }) => !isBlocked(world, viewerId, userId))
    const shown = people.map(({ userId, publicUserId, name: displayName, bio, tags, avatarUrl = null }) => {
      // Closed profiles lose bio and tags before the filter below runs. Otherwise a search for a
      // word in a closed bio would find its owner and give the word away.
      const isOpen = mayVisit(world, viewerId, userId)
      return { userId, publicUserId, displayName, bio: isOpen ? bio : '', tags: isOpen ? tags : [], avatarUrl }
    })
    // A tag replaces the text search and must match exactly. Without either, the text is empty,
    // which is contained in any field, so everybody left is found.
    const found = shown.filter(({ displayName, publicUserId, bio, tags }) =>
      tag ? tags.includes(tag) : [displayName, publicUserId, bio].some((field) => field.toLowerCase().includes(text)),
    )
    const items = found.slice(start, start + limit)
    // The cursor is an offset: with 45 found and a limit of 20 the pages hand out "20", "40" and
    // then null.
    const nextCursor = start + limit < found.length ? String(start + limit) : null
    return success<ProfileSearchPage>({ items, nextCursor, asOf: new Date().toISOString() })
  },

  'GET /api/v1/profiles/:userId': ({ world, request, params }) => {
    // Runs before anything is read, so what it changes in the world is already in this reply.
    passTime(world)
    const viewerId = findSession(world, request)?.userId
    const account = world.accounts.get(params.userId ?? '')
    // The owner's id comes first in the pair, so this asks about one direction only. The viewer
    // then gets the same 404 as for an id that nobody has.
    const isHidden = account && world.blocks.has(`${account.userId} ${viewerId}`)
    if (!account || isHidden) throw new Refusal(404, 'not_found')
    if (!mayVisit(world, viewerId, account.userId)) throw new Refusal(403, 'profile_private', '对方的主页不公开')
    const isOwn = viewerId === account.userId
    // The rest of the account is spread into the reply. A new private field must be taken out here
    // too, or it's told to every visitor.
    const { name, phone: _phone, hasPassword: _hasPassword, ...profile } = account
    // These four go back in further down, for the owner alone.
    const { birthday, gender, education, regionCodes, ...shown } = profile
    const releases = [...works, ...world.listToldStories()]
      .filter((work) => ownerIdOf(work) === account.userId)
      .map((work) => ({ publicContentCard: describeCard(world, work), publishedAt: work.publishedAt }))
    // The counted relations come last, so they win over stored numbers of the same name.
    const stats = { ...account.stats, ...countRelations(world, account.userId) }
    const reply: Reply<typeof profileReplySchema> = {
      ...shown,
      isCreator: isCreator(world, account),
      stats,
      displayName: name,
      ...(isOwn && { education, regionCodes, ...(gender && { gender }), ...(birthday && { birthday }) }),
    }
    // Without a session this is falsy, and spreading it adds no key to the reply.
    const viewerRelationship = viewerId && relationshipOf(world, viewerId, account.userId)
    return success({ ...reply, releases, ...(viewerRelationship && { viewerRelationship }) })
  },
}
