import { vi } from 'vitest'
import { isObjectRecord } from '@/lib/object-record'

type Change = (answer: Record<string, unknown>) => void

/** One more entry, at the beginning. It is like the one after it but for these fields. */
export const addEntry =
  (list: string, fields: object): Change =>
  (answer) => {
    const entries = answer[list] as object[]
    entries.unshift({ ...entries[0], ...fields })
  }

/** The first entry says something else. */
export const changeFirst =
  (list: string, fields: object): Change =>
  (answer) =>
    void Object.assign((answer[list] as object[])[0] ?? {}, fields)

/** Each record has one more field. */
function addFields(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(addFields)
  if (!isObjectRecord(value)) return value
  const fields = Object.entries(value).map(([name, one]) => [name, addFields(one)])
  return { ...Object.fromEntries(fields), addedLater: 'since 2027' }
}

/**
 * The back end that a phone has asked until now goes on: it says more than this app has ever heard of. What else is new stands
 * beside its path, in which a star is one step.
 */
export function renewServer(changes: Readonly<Record<string, Change>> = {}): void {
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    const response = await fetch(address, init)
    const { pathname } = new URL(address, 'http://localhost')
    if (!response.headers.get('content-type')?.includes('json') || pathname.startsWith('/dev/')) return response
    const body = (await response.json()) as { data?: Record<string, unknown> }
    for (const [path, change] of Object.entries(changes)) {
      if (new RegExp(`^${path.replaceAll('*', '[^/]+')}$`).test(pathname)) change(body.data ?? body)
    }
    const { status, headers } = response
    return new Response(JSON.stringify(addFields(body)), { status, headers })
  })
}
