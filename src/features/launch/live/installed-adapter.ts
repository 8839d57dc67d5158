import { getConsumerSession } from '@/api/consumer-auth'
import { apiBaseUrl } from '@/api/service-runtime'
import { describeRuntimeHost } from '@/lib/runtime-host'
import { readUserAgent } from '@/platform/system-info'
import { createPremiereLiveHttpAdapter, type PremiereLiveAdapter } from './live-adapter'

let installed: PremiereLiveAdapter | null = null

/**
 * The signed-in person's one road to live premieres; null while nobody is signed in. It is made when first asked for, and
 * ends with the session, together with all that is heard through it.
 */
export function getPremiereLiveAdapter(): PremiereLiveAdapter | null {
  if (!getConsumerSession().getAccessToken()) return null
  return (installed ??= installPremiereLiveAdapter())
}

function installPremiereLiveAdapter(): PremiereLiveAdapter {
  const session = getConsumerSession()
  const adapter = createPremiereLiveHttpAdapter({ session, baseUrl: apiBaseUrl(), sseEnabled: canHearEvents() })
  const stopListening = session.subscribe(() => {
    if (session.getAccessToken()) return
    stopListening()
    installed = null
    adapter.dispose()
  })
  return adapter
}

/** Only plain browsers keep such a stream open; others ask again and again. */
function canHearEvents(): boolean {
  const runtimePlatform = __PHONE__ ? 'app' : 'h5'
  const about = { runtimePlatform, userAgent: readUserAgent(), networkOnline: true } as const
  return describeRuntimeHost({ ...about, secureStorageAdapter: 'memory' }).host === 'browser'
}
