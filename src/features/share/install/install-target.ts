/*
 * Decides which system a phone runs and where it gets the app from. Callers pass the result of
 * readInstallOs to resolveInstallTarget, which answers from fixed rules where it can and otherwise
 * asks the service. It gives either a link or a message for the visitor, and a failed lookup
 * becomes a message too.
 */
import * as v from 'valibot'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import { decode } from '@/lib/decode'
import type { EnvironmentName } from '@/lib/environments'
import type { SystemInformation } from '@/platform/system-info'

export type InstallOs = 'harmony' | 'ios' | 'android' | 'other'
export type InstallTarget = { link: string } | { message: string }

const DOWNLOAD_PAGE = 'https://www.tavlo.example/#download'
const TIMEOUT_MS = 4000
const UNKNOWN = { message: '暂时无法获取安装包，请重试' }

export function classifyInstallOs(name: string | undefined): InstallOs {
  const system = name?.toLowerCase() ?? ''
  const hasAndroid = system.includes('android')
  // Comes before the Android check because some names hold both words: "Android 12; HarmonyOS"
  // must fall through to android, while "HarmonyOS NEXT 5" is harmony at once.
  if (/openharmony|harmonyos next/.test(system) || (system.includes('harmonyos') && !hasAndroid)) return 'harmony'
  // "ios" must be the whole name, since "studios" contains it too.
  if (/iphone|ipad|ipod/.test(system) || system === 'ios') return 'ios'
  return hasAndroid ? 'android' : 'other'
}

/** In a browser only the browser says what phone it runs on. */
export function readInstallOs({ family, osName, platform }: SystemInformation = {}, userAgent: string): InstallOs {
  // The platform of a browser may be "web", which would hide the user agent and end as other.
  const name = family === 'web' ? undefined : osName || platform
  return classifyInstallOs(name || userAgent)
}

/**
 * The path is matched from end to end, so a reply can't name another host. The caller puts its own
 * origin in front of it.
 */
const installSchema = v.variant('available', [
  v.object({ available: v.literal(false) }),
  v.object({
    available: v.literal(true),
    downloadPath: v.pipe(v.string(), v.regex(/^\/api\/v1\/app\/versions\/[\w-]+\/download$/)),
  }),
])

/** Where this phone gets the app from. */
export async function resolveInstallTarget(
  environment: EnvironmentName | null,
  os: InstallOs,
  loadClient = loadConsumerApiClient,
): Promise<InstallTarget> {
  // Production is answered before the system is looked at, so a desktop visitor gets the download
  // page as well.
  if (environment === 'production') return { link: DOWNLOAD_PAGE }
  if (!environment) return { message: '请通过Tavlo邀请链接下载' }
  if (os === 'ios') return { message: '请先安装当前环境的 iOS 测试版，再回到这里打开Tavlo' }
  if (os === 'other') return { message: '请用手机打开这条邀请链接' }
  try {
    const client = await loadClient()
    const options = { auth: 'anonymous', timeoutMs: TIMEOUT_MS } as const
    const install = decode(installSchema, (await client.request(`/api/v1/app/install/${os}`, options)).data)
    return install.available ? { link: install.downloadPath } : { message: '当前环境暂未提供此系统的安装包' }
  } catch {
    // Reached when the client doesn't load, the request fails or the reply doesn't fit the schema.
    return UNKNOWN
  }
}
