import { apiBaseUrl } from '@/api/service-runtime'
import { environmentForOrigin } from '@/lib/environments'

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']

/** Whether the app talks to a service on which stories can be gone through summary by summary. */
export function isTestService(address = apiBaseUrl()): boolean {
  try {
    const { protocol, origin, hostname } = new URL(address)
    if (protocol !== 'https:' && protocol !== 'http:') return false
    const isTest = environmentForOrigin(origin.replace(/^http:/, 'https:')) === 'test'
    return isTest || environmentForOrigin(origin) === 'test' || LOOPBACK.includes(hostname)
  } catch {
    return false
  }
}
