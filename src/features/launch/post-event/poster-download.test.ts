/*
 * Downloads posters through the app port with only its download replaced, so the token rules and
 * the session checks run against a real account state. Each request is recorded as its path and
 * whether a token came with it. Every test begins with a new app and an empty record, and the
 * tests set the download's answer as they need it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { apiBaseUrl } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { runPosterAction } from './poster-action'
import { downloadPremierePoster } from './poster-download'
import { createAppPosterPort, PosterDownloadError, type PosterPort } from './poster-port'

const PATH = '/api/v1/premieres/rain/poster/asset'
let app: AccountApp
let asked: string[]
let answer: () => Promise<string>

const port = (more: Partial<PosterPort> = {}): PosterPort => ({
  ...createAppPosterPort(),
  // Pushes the request before asking for the answer, so an answer can tell from the length of the
  // record which attempt it serves. The token itself is not kept, only that there was one.
  async download(url, { Authorization: token = 'nobody' }) {
    asked.push(`${url.replace(apiBaseUrl(), '')} ${token === 'nobody' ? token : 'token'}`)
    return answer()
  },
  ...more,
})

beforeEach(() => {
  app = openAccountApp()
  asked = []
  answer = async () => 'poster.jpg'
})
afterEach(() => app.close())

/**
 * Both the session and the account state must know the person, since the download looks at each of
 * them.
 */
function signIn(person: string): void {
  signInAs(person)
  getAccountState().login(person)
}

// Another host, an added query, the path of another premiere and an id of dots are all refused
// before a request is made, though a person is signed in.
it.each([
  ['https://elsewhere.example' + PATH, 'rain'],
  [`${apiBaseUrl()}${PATH}?to=elsewhere`, 'rain'],
  [PATH, 'sea'],
  ['/api/v1/premieres/../poster/asset', '..'],
])('gives nobody their token who offers "%s"', async (assetUrl, premiereId) => {
  signIn('linwan')
  await expect(downloadPremierePoster(assetUrl, premiereId, port())).rejects.toThrow('poster_asset_unavailable')
  expect(asked).toEqual([])
})

it('asks once more with a new token, and no more than once', async () => {
  signIn('linwan')
  const refresh = vi.spyOn(getConsumerApiClient(), 'refreshSession').mockResolvedValue('')
  // Only the first request is refused, so the first download takes two requests and one refresh.
  // The second download is refused both times, which brings the totals to four and two.
  answer = () => (asked.length === 1 ? Promise.reject(new PosterDownloadError(401)) : Promise.resolve('poster.jpg'))
  expect(await downloadPremierePoster(apiBaseUrl() + PATH, 'rain', port())).toMatchObject({ source: 'poster.jpg' })
  answer = () => Promise.reject(new PosterDownloadError(401))
  await expect(downloadPremierePoster(PATH, 'rain', port())).rejects.toMatchObject({ status: 401 })
  expect([asked.length, refresh.mock.calls.length]).toEqual([4, 2])
  refresh.mockRestore()
})

it('shows a guest the poster without a token, unless they sign in meanwhile', async () => {
  // Without a token and without leave to go without one, the download fails before it asks, so the
  // record below holds just the guest's request.
  await expect(downloadPremierePoster(PATH, 'rain', port())).rejects.toThrow('poster_session_changed')
  const guest = { allowAnonymous: true }
  const poster = await downloadPremierePoster(PATH, 'rain', port(), guest)
  expect([asked, poster.current()]).toEqual([[`${PATH} nobody`], true])
  // The request has already left without a token when the person signs in. Its file is turned down
  // on arrival, and the poster obtained earlier stops being current too.
  const late = downloadPremierePoster(PATH, 'rain', port(), guest)
  signIn('linwan')
  await expect(late).rejects.toThrow('poster_session_changed')
  expect(poster.current()).toBe(false)
})

it('says what became of a poster, and nothing where the phone has said it', async () => {
  signIn('linwan')
  const poster = await downloadPremierePoster(PATH, 'rain', port())
  const outcomeOf = (save: () => Promise<'saved' | 'permission-handled'>) =>
    runPosterAction('save', poster, port({ save }))
  expect([
    await outcomeOf(async () => 'saved'),
    await outcomeOf(async () => 'permission-handled'),
    await outcomeOf(() => Promise.reject(new Error('cancel'))),
    await outcomeOf(() => Promise.reject(new Error('disk full'))),
    await outcomeOf(async () => {
      // The session ends while the picture is being saved, so even a successful save is reported
      // as a poster that is no longer valid.
      getConsumerSession().clearSession()
      return 'saved'
    }),
  ]).toEqual(['海报已保存到相册', '', '已取消操作', '海报未能保存，请重试', '海报图片已失效，请重新读取'])
})
