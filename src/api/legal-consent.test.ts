/*
 * Checks that a complete consent status comes back unchanged, and that an incomplete or absent one
 * is rejected.
 */
import { expect, it } from 'vitest'
import { createLegalConsentApi } from './legal-consent'

const status = { consentVersion: '3', requiresConfirmation: true, documentVersions: {}, documentHashes: {} }

it.each([
  ['a record without its digests', { ...status, documentHashes: undefined }],
  ['no reply', undefined],
])('takes %s for no consent status', async (_name, data) => {
  const reply = (given: unknown) => ({ data: given, status: 200, requestId: 'id', headers: new Headers() })
  // The full reply has to pass first, so that the rejection below can only come from the changed
  // data.
  await expect(createLegalConsentApi({ request: async () => reply(status) }).status()).resolves.toEqual(status)
  const api = createLegalConsentApi({ request: async () => reply(data) })
  await expect(api.status()).rejects.toThrow('invalid_legal_consent_status')
})
