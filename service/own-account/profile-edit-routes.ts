/*
 * Lets people edit their own profile and upload an avatar or a cover, and serves the uploaded
 * pictures. Edits pass a schema and are written straight into the account. A picture is kept in
 * the world under a new id, and the account gets the URL by which the last route finds it again.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { filledTrimmed } from '@/lib/decode'
import { MEDIA_ORIGIN } from '../../dev/media-places'
import type { Person } from '../people'
import { checked } from '../promo/checked'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Handler, type Routes } from '../router'

const textUpTo = (longest: number) => v.pipe(filledTrimmed, v.maxLength(longest))
/**
 * Empty text passes, so a bio or a region can be cleared.
 */
const short = (longest: number) => v.pipe(v.string(), v.maxLength(longest))
/**
 * ISO days sort as text. The limit is a day late because it is in UTC: at 20:00 UTC it is already
 * tomorrow in China, and that day must pass.
 */
const isPast = (day: string): boolean => day <= new Date(Date.now() + 24 * 3_600_000).toISOString().slice(0, 10)
/** Newer versions of the app may tell more of a school, or something else. */
const schoolSchema = v.looseObject({ stage: v.optional(textUpTo(20)), schoolName: v.optional(textUpTo(80)) })
/**
 * Keys not named here, such as phone or userId, are dropped, which matters because the result is
 * assigned onto the account. Tags must differ: two equal ones make a set of size 1 against a
 * length of 2.
 */
const editSchema = v.object({
  displayName: textUpTo(40),
  bio: short(300),
  details: v.object({
    gender: short(20),
    birthday: v.nullable(v.pipe(v.string(), v.isoDate(), v.check(isPast))),
    region: short(80),
    regionCodes: v.array(textUpTo(20)),
    education: v.pipe(v.array(schoolSchema), v.maxLength(8)),
    tags: v.pipe(
      v.array(textUpTo(12)),
      v.maxLength(6),
      v.check((tags) => new Set(tags).size === tags.length),
    ),
  }),
})

/**
 * In bytes: 5,242,880 and 10,485,760. A file of exactly that size still passes.
 */
const LARGEST = { avatar: 5 * 1024 ** 2, cover: 10 * 1024 ** 2 }
/**
 * Serves both as the list of accepted types and as the source of the URL's ending.
 */
const KINDS = new Map([
  ['image/jpeg', 'jpg'],
  ['image/png', 'png'],
  ['image/webp', 'webp'],
])

/**
 * Runs the handler only if the user id in the path is that of the signed-in account. The
 * comparison needs the account, so it sits inside signedIn.
 */
const asOwner = (handler: Handler<Call & { account: Person }>): Handler =>
  signedIn((call) => {
    if (call.params.userId !== call.account.userId) throw new Refusal(403, 'forbidden', '只能修改自己的资料')
    return handler(call)
  })

/**
 * Takes phone and hasPassword out of the reply, sends name as displayName and leaves out an empty
 * birthday.
 */
function describeOwnProfile({ phone: _phone, hasPassword: _hasPassword, name, birthday, ...profile }: Person) {
  return { ...profile, displayName: name, ...(birthday && { birthday }) }
}

export const profileEditRoutes: Routes = {
  'PUT /api/v1/profiles/:userId': asOwner(({ account, body }) => {
    const { displayName: name, bio, details } = checked(editSchema, body)
    const { birthday, ...rest } = details
    // No birthday is null in the request and an empty string in the account.
    Object.assign(account, { name, bio, ...rest, birthday: birthday ?? '' })
    return success(describeOwnProfile(account))
  }),
  'POST /api/v1/profiles/:userId/media/:kind': asOwner(async ({ world, account, params, request }) => {
    // Whatever isn't cover counts as avatar.
    const kind = params.kind === 'cover' ? 'cover' : 'avatar'
    const file = (await request.formData()).get('file')
    // A missing field gives null and a plain text field a string. Neither is a Blob, so both stop
    // here.
    if (!(file instanceof Blob)) throw new Refusal(400, 'invalid_image', '没有收到图片')
    if (file.size > LARGEST[kind]) throw new Refusal(413, 'payload_too_large', '图片过大')
    const ending = KINDS.get(file.type)
    if (!ending) throw new Refusal(415, 'unsupported_image_type', '图片格式不支持')
    const mediaId = randomUUID()
    world.profilePictures.set(mediaId, file)
    const url = `${MEDIA_ORIGIN}/profile-pictures/${mediaId}.${ending}`
    // Only a cover also keeps its media id.
    Object.assign(account, kind === 'avatar' ? { avatarUrl: url } : { coverUrl: url, coverMediaId: mediaId })
    return success(describeOwnProfile(account))
  }),
  'GET /media/profile-pictures/:file': ({ world, params }) => {
    // The ending is cut off, since pictures are stored under the bare id: abc.jpg is looked up as
    // abc. The type sent comes from the stored file.
    const picture = world.profilePictures.get(params.file?.replace(/\.\w+$/, '') ?? '')
    if (!picture) throw new Refusal(404, 'not_found')
    return new Response(picture, { headers: { 'Access-Control-Allow-Origin': '*', 'Content-Type': picture.type } })
  },
}
