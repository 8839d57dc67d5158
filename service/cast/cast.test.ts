// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { beforeEach, expect, it } from 'vitest'
import { decodeCastInvitationList } from '@/features/cast/records'
import { answer } from '../index'
import { checkMaterial } from './material'

const FILM = '/api/v1/promo-videos/asset-promo-village/cast-invitations'
/**
 * A real photo, since checkMaterial reads the size out of the JPEG and refuses sides under 64
 * pixels.
 */
const photo = new Uint8Array(readFileSync(new URL('./sample-photo.jpg', import.meta.url)))
// A JPEG may hold anything behind its end.
const otherPhoto = new Uint8Array([...photo, 0])
const consent = { authorizationConfirmed: true, authorizationEvidence: 'h5-explicit-portrait-authorization-v1' }

/**
 * Sent with each request as x-service-world. A new one for each test gives it its own sample
 * invitations, untouched by the tests before.
 */
let world: string
beforeEach(() => void (world = randomUUID()))

/**
 * Holds the fields of several different replies at once, so the type does not prove that a given
 * reply has them.
 */
interface Told {
  invitationId: string
  token: string
  accessToken: string
  refreshToken: string
  reviewRevision: number
  mediaId: string
  items: (Told & { displayName: string; userId: string })[]
}
type Ask = (path: string, body?: object) => Promise<Told>

/** Gives the data, or the code of the refusal. */
const asking =
  (accessToken?: string): Ask =>
  async (path, body) => {
    const headers = new Headers({ 'x-service-world': world })
    if (accessToken) headers.set('Authorization', `Bearer ${accessToken}`)
    // A form must go without a Content-Type set by hand: Request writes that header itself, with
    // the boundary that separates the parts.
    const isForm = body instanceof FormData
    if (body && !isForm) headers.set('Content-Type', 'application/json')
    // Without a body this is undefined, which spreads to nothing, and the request stays a GET.
    const sent = body && { method: 'POST', body: isForm ? body : JSON.stringify(body) }
    const reply = await answer(new Request(`http://localhost${path}`, { ...sent, headers }), { isLocal: true })
    const { data, error } = (await reply.json()) as { data?: Told; error: { code: Told } }
    return data ?? error.code
  }
const guest = asking()

/**
 * Signing in takes two steps: the first gives a refresh token, which the second exchanges for the
 * access token that later requests carry.
 */
async function signIn(name: string): Promise<Ask> {
  const { refreshToken } = await guest(`/dev/sign-in?as=${name}`)
  const { accessToken } = await guest('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  return asking(accessToken)
}

/**
 * Worked out once for all tests, so two orders that use it end at the same millisecond.
 */
const expiresAt = new Date(Date.now() + 86_400_000).toISOString()

it('brings the photo of somebody without an account to the author, and the decision back', async () => {
  const author = await signIn('heqingshan')
  const { invitationId, token: capability } = await author(FILM, { roleId: '孙女', expiresAt })
  const path = `/api/v1/cast-invitations/${invitationId}`
  const send = (bytes: Uint8Array<ArrayBuffer>) => {
    const form = new FormData()
    form.set('file', new File([bytes], 'me.jpg'))
    form.set('capability', capability)
    return guest(`${path}/materials`, form)
  }
  // Goes through the author's list because the reply to an upload does not include reviewRevision.
  const read = async () => (await author(FILM)).items.find((item) => item.invitationId === invitationId)!

  expect(await guest(`${path}?capability=wrong`)).toBe('capability_invalid')
  // The upload is refused because nobody has accepted yet, the next request because the consent is
  // missing. Neither stores a response, so the proper acceptance after them still succeeds.
  expect(await send(photo)).toBe('cast_consent_required')
  expect(await guest(`${path}/respond`, { action: 'accept', capability })).toBe('cast_consent_required')
  const accepted = await guest(`${path}/respond`, { action: 'accept', capability, ...consent })
  expect(accepted).toMatchObject({ state: 'accepted', authorizationVersion: 1 })
  expect(await guest(`${path}/respond`, { action: 'accept', capability, ...consent })).toBe('already_accepted')

  const first = await send(photo)
  // The same bytes have the same digest, so the stored material is returned with its old mediaId
  // and revision, and reviewRevision stays at 1.
  expect(await send(photo)).toEqual(first)
  const { mediaId, reviewRevision } = await read()
  expect(await author(`${FILM}/${invitationId}/material-preview`)).toMatchObject({ mediaId, reviewRevision })
  const review = { action: 'request_reupload', reason: '太暗了', expectedRevision: reviewRevision }
  // The photo has raised the revision from 0 to 1, so a decision made for 0 is out of date.
  expect(await author(`${FILM}/${invitationId}/review`, { ...review, expectedRevision: 0 })).toBe('version_conflict')
  await author(`${FILM}/${invitationId}/review`, review)
  expect(await send(photo)).toBe('cast_reupload_same_material')
  // The extra zero byte changes the digest but not the picture. This is the second material, hence
  // revision 2, while reviewRevision goes from 2, after the review, to 3.
  expect(await send(otherPhoto)).toMatchObject({ revision: 2, creatorReviewState: 'pending' })
  const { reviewRevision: latest } = await read()
  await author(`${FILM}/${invitationId}/review`, { action: 'accept', expectedRevision: latest })
  // The final decision is checked before the file is, so it does not matter that this photo
  // differs from the last one.
  expect(await send(photo)).toBe('cast_review_final')
  expect(await guest(`${path}?capability=${capability}`)).toMatchObject({ creatorReviewState: 'accepted' })
})

it('makes one invitation of a request that a browser sends twice', async () => {
  const author = await signIn('heqingshan')
  const order = { roleId: '摆渡人', expiresAt }
  const first = await author(FILM, order)
  expect(await author(FILM, order)).toEqual(first)
  // One millisecond is enough to make it another order.
  const later = new Date(Date.parse(expiresAt) + 1).toISOString()
  expect((await author(FILM, { ...order, expiresAt: later })).invitationId).not.toBe(first.invitationId)
})

it('keeps an invitation that names somebody for them', async () => {
  const [author, friend, other] = [await signIn('heqingshan'), await signIn('linwan'), await signIn('chenmo')]
  const { items } = await author('/api/v1/relationships?tab=friends')
  const subjectUserId = items.find(({ displayName }) => displayName === '林晚')?.userId
  const { invitationId, token } = await author(FILM, { roleId: '孙女', expiresAt, subjectUserId })
  const path = `/api/v1/cast-invitations/${invitationId}?capability=${token}`
  // Both bring the right token. It is not enough here, since the guest has no session and the
  // other is signed in as somebody else.
  expect([await guest(path), await other(path)]).toEqual(['subject_mismatch', 'subject_mismatch'])
  expect(await friend(path)).toMatchObject({ state: 'pending', subjectId: subjectUserId })
  // The sample invitations for this film are what tells it apart from one that does not exist,
  // which the next line asks for.
  expect(await other(FILM)).toBe('permission_denied')
  expect(await other(FILM.replace('village', 'nowhere'))).toBe('asset_not_found')
})

it('sends a friend the link, and tells both how it goes on', async () => {
  const [author, friend] = [await signIn('heqingshan'), await signIn('linwan')]
  const { items } = await author('/api/v1/relationships?tab=friends')
  const subjectUserId = items.find(({ displayName }) => displayName === '林晚')?.userId
  const { invitationId, token: capability } = await author(FILM, { roleId: '孙女', expiresAt, subjectUserId })
  expect(JSON.stringify(await friend('/api/v1/conversations'))).toContain('邀请你出演')

  const lastNews = async (who: Ask) => (await who('/api/v1/notifications?limit=100')).items.at(-1)
  const path = `/api/v1/cast-invitations/${invitationId}`
  await friend(`${path}/respond`, { action: 'accept', capability, ...consent })
  const form = new FormData()
  form.set('file', new File([photo], 'me.jpg'))
  form.set('capability', capability)
  await friend(`${path}/materials`, form)
  expect(await lastNews(author)).toMatchObject({ deepLinkKind: 'promo', resourceRef: 'asset-promo-village' })
  // One photo has been sent, so the revision is 1.
  const review = { action: 'request_reupload', reason: '太暗了', expectedRevision: 1 }
  await author(`${FILM}/${invitationId}/review`, review)
  expect(await lastNews(friend)).toMatchObject({ deepLinkKind: 'cast', resourceRef: invitationId })
})

it('has invitations in every state, which the app can read', async () => {
  const list = decodeCastInvitationList(await (await signIn('heqingshan'))('/api/v1/cast-invitations/mine?state=all'))
  // All ten samples for the bookshop film are his. Six were accepted, whatever the review said
  // later; one is new and one was turned down. The expired and the revoked one count only in the
  // total: 1 + 6 + 1 + 2 = 10.
  expect(list).toMatchObject({ ok: true, data: { total: 10, facets: { pending: 1, accepted: 6, declined: 1 } } })
})

it.each([
  ['a text', '<html></html>', 'media_unsupported'],
  ['a photo as some phones keep it', '\0\0\0\u0018ftypheic', 'media_unsupported'],
  ['a picture that ends at once', '\u0089PNG\r\n', 'invalid_image'],
  ['a tiny picture', `\u0089PNG${'\0'.repeat(15)}\u0020\0\0\0\u0020`, 'image_too_small'],
])('refuses %s', (_name, content, code) => {
  expect(() => checkMaterial(new Uint8Array(Buffer.from(content, 'latin1')))).toThrow(code)
})
