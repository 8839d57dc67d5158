import { isObjectRecord } from '@/lib/object-record'

/** What the request client calls the failure; empty for anything else. */
export const errorCodeOf = (error: unknown): string =>
  isObjectRecord(error) && typeof error.code === 'string' ? error.code.toLowerCase() : ''
