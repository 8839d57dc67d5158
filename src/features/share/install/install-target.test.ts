/*
 * Checks how a phone's system is told from a name or user agent, and what a visitor then gets: a
 * link, or a sentence saying why there is none. The last two tests go through
 * resolveInstallTarget, once with a real request client on a test service and once with no service
 * at all.
 */
import { expect, it } from 'vitest'
import { createRequestClient } from '@/api/request-client'
import { createSessionHolder } from '@/api/session-holder'
import { createTestService, refusalReply, type Answer } from '@/api/test-service'
import { classifyInstallOs, readInstallOs, resolveInstallTarget } from './install-target'

// "HarmonyOS" beside "Android" counts as android, and "Studios" holds the letters "ios" without
// being equal to them, so it ends as other.
it.each([
  ['HarmonyOS NEXT 5', 'harmony'],
  ['Mozilla/5.0 (Linux; Android 12; HarmonyOS)', 'android'],
  ['iPhone OS 18', 'ios'],
  ['ios', 'ios'],
  ['Studios', 'other'],
])('takes %s for %s', (name, os) => expect(classifyInstallOs(name)).toBe(os))

// In a browser the platform says only "web", so the user agent decides. In the app osName wins,
// even over a user agent that names Android.
it.each([
  [{ family: 'web', platform: 'web' }, 'Mozilla/5.0 (Linux; Android 15; Pixel 9) Chrome/140 Mobile', 'android'],
  [{ family: 'web', platform: 'web' }, 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)', 'ios'],
  [{ family: 'app', osName: 'harmonyos' }, 'Mozilla/5.0 (Linux; Android 12)', 'harmony'],
  [undefined, 'Mozilla/5.0 (X11; Linux x86_64)', 'other'],
])('knows the phone of %j', (system, userAgent, os) => expect(readInstallOs(system, userAgent)).toBe(os))

/**
 * "test" and "android" pass every early answer, so the reply of the service decides.
 */
async function install(answer: Answer) {
  const { fetcher } = createTestService(() => answer)
  const session = createSessionHolder('consumer')
  const client = createRequestClient({ channel: 'web', apiBaseUrl: 'https://api.tavlo.example', session, fetcher })
  return resolveInstallTarget('test', 'android', async () => client)
}

it('follows only a path that leads to a version of the app', async () => {
  const downloadPath = '/api/v1/app/versions/v_1-2/download'
  const failure = { message: '暂时无法获取安装包，请重试' }
  expect(await install({ body: { data: { available: true, downloadPath } } })).toEqual({ link: downloadPath })
  // With a host in front the path no longer matches from its first character, so the reply counts
  // as unreadable.
  expect(await install({ body: { data: { available: true, downloadPath: `//evil.example${downloadPath}` } } })).toEqual(
    failure,
  )
  expect(await install(refusalReply(503, 'busy'))).toEqual(failure)
  expect(await install({ body: { data: { available: false } } })).toEqual({
    message: '当前环境暂未提供此系统的安装包',
  })
})

it('needs no server for the published app', async () => {
  expect(await resolveInstallTarget('production', 'ios')).toEqual({ link: 'https://www.tavlo.example/#download' })
  expect(await resolveInstallTarget(null, 'ios')).toEqual({ message: '请通过Tavlo邀请链接下载' })
})
