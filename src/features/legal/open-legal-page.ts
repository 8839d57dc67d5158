import type { PublicPath } from '@/lib/routes/public-pages'
import { buildPublicShareUrl } from '@/lib/share-url'
import { openExternalUrl } from '@/platform/external-url'
import { showToast } from '@/platform/messages'
import type { LegalDocumentState } from './legal-document'
import type { LegalDocumentKind } from './legal-manifest'

const PAGES: Record<LegalDocumentKind, PublicPath> = {
  privacy_policy: '/pages/me/privacy-policy',
  user_agreement: '/pages/me/user-agreement',
  privacy_brief: '/pages/me/settings-privacy-brief',
  personal_information_collection: '/pages/me/settings-info-collect',
}

/** It is in force, but only newer versions of the app can show it. */
export const isOnWebOnly = (state: LegalDocumentState): boolean =>
  state.status === 'unavailable' && state.reasonCode === 'document_unreadable'

/** The web always has the newest version of the app. */
export async function openLegalPage(kind: LegalDocumentKind): Promise<void> {
  const url = buildPublicShareUrl(PAGES[kind])
  const isOpen = url !== null && (await openExternalUrl(url)) === 'opened'
  if (!isOpen) showToast({ text: `请在浏览器中打开 ${url}` })
}
