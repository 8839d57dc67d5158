import { shellModule, type NetworkType } from './shell'

export type { NetworkType }

export interface NetworkState {
  readonly isConnected: boolean
  readonly type: NetworkType
}

/** What some browsers tell of the connection. */
export interface ConnectionInformation extends EventTarget {
  saveData?: boolean
  effectiveType?: string
}

const SLOW_CONNECTIONS = ['slow-2g', '2g', '3g']

/** Browsers don't name the kind of a network. Any connection there counts as a good one. */
const browserNetworkType = (): NetworkType => (navigator.onLine ? 'wifi' : 'none')

export async function readNetworkType(): Promise<NetworkType> {
  try {
    return (await shellModule('network')?.type()) ?? browserNetworkType()
  } catch {
    return 'unknown'
  }
}

export function onNetworkChange(listener: (state: NetworkState) => void): () => void {
  const tell = (type: NetworkType): void => listener({ isConnected: type !== 'none', type })
  const module = shellModule('network')
  if (module) return module.onChange(tell)
  const tellBrowserType = (): void => tell(browserNetworkType())
  window.addEventListener('online', tellBrowserType)
  window.addEventListener('offline', tellBrowserType)
  return () => {
    window.removeEventListener('online', tellBrowserType)
    window.removeEventListener('offline', tellBrowserType)
  }
}

/** Whether the user asked apps to save data. It can change at any time, so ask anew. */
export function isDataSaverActive(): boolean {
  const { connection } = navigator as Navigator & { connection?: ConnectionInformation }
  if (connection?.saveData || SLOW_CONNECTIONS.includes(connection?.effectiveType ?? '')) return true
  try {
    return shellModule('network')?.isDataRestricted?.() ?? false
  } catch {
    return false
  }
}

/** Called when the phone runs out of memory. Nothing where a phone doesn't tell. */
export function onMemoryWarning(listener: () => void): (() => void) | undefined {
  return shellModule('memory')?.onWarning(listener)
}
