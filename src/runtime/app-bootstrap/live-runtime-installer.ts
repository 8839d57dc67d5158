/*
 * Ties a live adapter to the session and to the host that was synced last. Session events repeat
 * the sync with that host, so signing in installs the adapter without another call from outside.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import type { RuntimeHost } from '@/lib/runtime-host'
import { neighbours } from '../neighbours'

/** Keeps one premiere live adapter installed while somebody is signed in. */
export function createLiveRuntimeInstaller() {
  const session = getConsumerSession()
  let lastHost: RuntimeHost['host'] | undefined
  let installation: { host: RuntimeHost['host']; uninstall: () => void } | undefined

  function uninstall(): void {
    installation?.uninstall()
    installation = undefined
  }

  function sync(host: RuntimeHost['host']): void {
    // Kept even when nobody is signed in, for the session event that may follow.
    lastHost = host
    if (!session.getAccessToken()) return uninstall()
    // The same host again leaves the running adapter alone; another one has it uninstalled before
    // its own is created.
    if (installation?.host === host) return
    uninstall()
    const adapter = neighbours.premiereLive?.createAdapter({ isStreaming: host === 'browser' })
    if (adapter) installation = { host, uninstall: adapter.install() }
  }

  const stopListening = session.subscribe((event) => {
    if (event.type === 'session_invalidated') uninstall()
    else if (lastHost) sync(lastHost)
  })

  return {
    sync,
    dispose() {
      stopListening()
      uninstall()
    },
  }
}

let installer: ReturnType<typeof createLiveRuntimeInstaller> | undefined

export function syncLiveRuntime(host: RuntimeHost['host']): void {
  installer ??= createLiveRuntimeInstaller()
  installer.sync(host)
}
