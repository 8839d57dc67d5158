/*
 * Checks how a profile is put together from replies that may be incomplete, malformed or absent.
 * The first group feeds `decodeConsumerProfile` directly, the second runs `fetchConsumerIdentity`
 * against a small client that records the paths it is asked for.
 */
import { describe, expect, it } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { decodeConsumerProfile, fetchConsumerIdentity } from './consumer-profile'

describe('a profile', () => {
  // One bad entry costs itself and not its list: the number among the region codes goes, and
  // `330100` stays. The public id is dropped because it starts with 0.
  it('drops what does not fit and keeps the rest', () => {
    const profile = decodeConsumerProfile({
      displayName: '👩‍🚀小满',
      publicUserId: '023456789',
      coverMediaId: '  ',
      gender: 7,
      birthday: null,
      regionCodes: ['330100', '', 330106],
      education: [{ stage: 'high', schoolName: ' 一中 ' }, { stage: '', schoolName: '花花' }, null],
      tags: [' 悬疑 ', '', 7],
      stats: { followerCount: 3 },
    })
    expect(profile).toMatchObject({
      defaultAvatarInitial: '👩‍🚀',
      publicUserId: '',
      gender: '',
      birthday: '',
      regionCodes: ['330100'],
      education: [{ stage: 'high', schoolName: '一中' }],
      tags: ['悬疑'],
      stats: { followerCount: 3, likeCount: 0 },
    })
    expect(profile.coverMediaId).toBeUndefined()
  })

  it('has a name when nobody gave one', () => {
    expect(decodeConsumerProfile({})).toMatchObject({ defaultNickname: '创作者', defaultAvatarInitial: '创' })
    expect(decodeConsumerProfile(null, { defaultNickname: '小满' })).toMatchObject({ defaultNickname: '小满' })
  })
})

describe('the signed-in user', () => {
  const account = { userId: 'ana', publicUserId: '123456789', isCreator: true, phoneMasked: '138****8000' }

  // The profile is a function so that it can throw. The account reply is a plain value, because in
  // these tests that request succeeds.
  function clientWith(profile: () => unknown, me: unknown = account) {
    const paths: string[] = []
    return {
      paths,
      async request(path: string) {
        paths.push(path)
        return { data: path.endsWith('/me') ? me : profile() }
      },
    }
  }

  const fail = (status: number) => () => {
    throw new ApiClientError('unknown_error', 'failed', { status })
  }

  // A 404 counts as an empty profile, so the result rests on the account, and the nickname on what
  // the caller knew.
  it('has a profile before the first one is written', async () => {
    const result = await fetchConsumerIdentity(clientWith(fail(404)), { userId: 'ana', defaultNickname: '小满' })
    const data = { userId: 'ana', publicUserId: '123456789', defaultNickname: '小满', isCreator: true }
    expect(result).toMatchObject({ ok: true, data: { ...data, maskedPhone: '138****8000' } })
  })

  it('is found out first when nothing is known', async () => {
    const client = clientWith(() => ({ displayName: '小满' }))
    expect(await fetchConsumerIdentity(client)).toMatchObject({ data: { defaultNickname: '小满' } })
    // Without a known id the order is fixed: the account has to name the user before the profile's
    // path can be built.
    expect(client.paths).toEqual(['/api/v1/auth/me', '/api/v1/profiles/ana'])
  })

  it('cannot be told when the server fails or names nobody', async () => {
    expect(await fetchConsumerIdentity(clientWith(fail(500)), { userId: 'ana' })).toMatchObject({ kind: 'network' })
    // The account names nobody here, so no profile is requested and the prepared 500 never comes
    // up.
    expect(await fetchConsumerIdentity(clientWith(fail(500), {}))).toMatchObject({ kind: 'missing_token' })
  })
})
