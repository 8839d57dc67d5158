/*
 * Reads a user's legal consent status and posts the confirmation back to the same path. What is
 * read is checked against a schema at run time, while the answer to a confirmation goes back to
 * the caller unchecked, as `unknown`.
 */
import * as v from 'valibot'
import type { RequestClient } from './request-client'

/**
 * Loose, so fields that aren't listed here pass the check and stay in the data.
 */
const statusSchema = v.looseObject({
  consentVersion: v.string(),
  requiresConfirmation: v.boolean(),
  documentVersions: v.record(v.string(), v.string()),
  documentHashes: v.record(v.string(), v.string()),
})

export type LegalConsentStatus = v.InferOutput<typeof statusSchema>

/** Copied from the status that the user was shown. */
export interface LegalConsentConfirmation extends Pick<
  LegalConsentStatus,
  'consentVersion' | 'documentVersions' | 'documentHashes'
> {
  platform: 'app'
}

const PATH = '/api/v1/auth/legal-consent'

export function createLegalConsentApi(client: Pick<RequestClient, 'request'>) {
  return {
    async status(): Promise<LegalConsentStatus> {
      const { data } = await client.request(PATH)
      if (!v.is(statusSchema, data)) throw new Error('invalid_legal_consent_status')
      return data
    },
    async confirm(confirmation: LegalConsentConfirmation): Promise<unknown> {
      const body = JSON.stringify(confirmation)
      return (await client.request(PATH, { method: 'POST', skipAuthRefresh: true, body })).data
    },
  }
}
