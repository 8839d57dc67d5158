/*
 * Feeds the legal screens with document states, both readable and unavailable. Documents come from
 * `checkLegalDocument`, called when this module loads, while the unavailable ones are written by
 * hand. The consent states add readiness and progress flags on top.
 */
import { checkLegalDocument } from '@/features/legal/legal-document'
import { sampleOf } from '../screen-sample'

/**
 * Already wrapped in `documentState`, so it can be spread into other props or used as a complete
 * state, as the two settings screens do.
 */
const missing = { documentState: { status: 'unavailable', reasonCode: 'no_effective_document' } } as const
const policy = checkLegalDocument('privacy_policy')
/**
 * The base is ready and idle. `loading` turns on `isRecording` with the document still present;
 * `failed` takes the document away and clears `isReady` with it.
 */
const consent = { kind: 'privacy_policy', isReady: true, isRecording: false, isDeclining: false } as const

export default {
  LegalDocumentScreen: sampleOf(() => import('@/features/legal/LegalDocumentScreen.vue'), {
    route: 'pages/me/privacy-policy',
    states: {
      full: { title: '隐私政策', documentState: policy },
      empty: { title: '隐私政策', ...missing },
      web: { title: '隐私政策', documentState: { status: 'unavailable', reasonCode: 'document_unreadable' } },
    },
  }),
  LegalConsentScreen: sampleOf(() => import('@/features/legal/LegalConsentScreen.vue'), {
    route: 'pages/me/legal-consent',
    states: {
      full: { ...consent, documentState: policy },
      loading: { ...consent, documentState: policy, isRecording: true },
      failed: { ...consent, ...missing, isReady: false },
    },
  }),
  SettingsPrivacyBriefScreen: sampleOf(() => import('@/features/legal/SettingsPrivacyBriefScreen.vue'), {
    route: 'pages/me/settings-privacy-brief',
    states: { full: { documentState: checkLegalDocument('privacy_brief') }, empty: missing },
  }),
  SettingsInfoCollectScreen: sampleOf(() => import('@/features/legal/SettingsInfoCollectScreen.vue'), {
    route: 'pages/me/settings-info-collect',
    states: { full: { documentState: checkLegalDocument('personal_information_collection') }, empty: missing },
  }),
}
