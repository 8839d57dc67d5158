/**
 * Works out where the app runs from the build's name and the user agent, without reading any
 * global state. Platform and host are decided apart, so a web build on an iPhone can be "ios" and
 * "wechat" at once.
 */
export interface RuntimeHost {
  platform: 'android' | 'ios' | 'h5' | 'unknown'
  host: 'app' | 'wechat' | 'safari' | 'browser' | 'unknown'
  networkOnline: boolean
  secureStorageReady: boolean
  runtimePlatform: string
}

export interface RuntimeHostInput {
  /** "app" in the phone build, "h5" in the web build. */
  runtimePlatform: string
  userAgent: string
  networkOnline: boolean
  secureStorageAdapter: 'keychain-keystore' | 'memory'
}

export function describeRuntimeHost(input: RuntimeHostInput): RuntimeHost {
  // The checks below look for lower-case names only.
  const userAgent = input.userAgent.toLowerCase()
  const host = hostOf(input.runtimePlatform, userAgent)
  return {
    platform: platformOf(input.runtimePlatform, userAgent),
    host,
    networkOnline: input.networkOnline,
    secureStorageReady: host === 'app' && input.secureStorageAdapter === 'keychain-keystore',
    runtimePlatform: input.runtimePlatform,
  }
}

function platformOf(runtimePlatform: string, userAgent: string): RuntimeHost['platform'] {
  const isAndroid = userAgent.includes('android')
  // The bare "ios" also matches inside "crios", the name of Chrome on iOS.
  const isIos = /iphone|ipad|ios/.test(userAgent)
  // An iPhone's browser may pretend to be an Android one and the other way round; each runtime trusts another name first.
  if (runtimePlatform === 'app') return isAndroid ? 'android' : isIos ? 'ios' : 'unknown'
  // Outside of the phone build iOS wins when both names occur.
  if (isIos) return 'ios'
  if (isAndroid) return 'android'
  return runtimePlatform === 'h5' ? 'h5' : 'unknown'
}

/**
 * The order matters: WeChat's user agent may also contain "Safari", and so does Chrome's, which is
 * why "safari" needs the absence of both Chrome names.
 */
function hostOf(runtimePlatform: string, userAgent: string): RuntimeHost['host'] {
  if (runtimePlatform === 'app') return 'app'
  if (userAgent.includes('micromessenger')) return 'wechat'
  if (userAgent.includes('safari') && !/chrome|crios/.test(userAgent)) return 'safari'
  return runtimePlatform === 'h5' ? 'browser' : 'unknown'
}
