import { getConsumerLoginIdentity } from '@/features/account/login-identity'

export const INSPECTOR_ROUTE = 'pages/me/page-inspector'
export const LAB_ROUTE = 'pages/debug/premiere-v3-lab'

/** Whoever is signed in; empty when nobody is. */
export const currentTesterId = (): string => getConsumerLoginIdentity()?.userId.trim() ?? ''
