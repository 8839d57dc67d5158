import { getConsumerLoginIdentity } from '@/features/account/login-identity'

export const INSPECTOR_ROUTE = 'pages/me/page-inspector'
export const LAB_ROUTE = 'pages/debug/premiere-v3-lab'

/** The signed-in person's id; empty when nobody is. */
export const currentTesterId = (): string => getConsumerLoginIdentity()?.userId.trim() ?? ''
