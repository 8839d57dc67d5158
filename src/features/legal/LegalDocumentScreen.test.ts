/*
 * Mounts the screen, hands it new props and counts the calls of scrollIntoView to tell a repeated
 * document from another one.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { checkLegalDocument } from './legal-document'
import LegalDocumentScreen from './LegalDocumentScreen.vue'

it('stays where somebody reads when the same document is fetched again, and begins another one at its top', async () => {
  const scroll = vi.spyOn(Element.prototype, 'scrollIntoView')
  // The clone makes each reading a new object with equal content, so a screen that compared
  // documents by identity would scroll and fail.
  const read = (kind: 'privacy_policy' | 'user_agreement') => ({
    documentState: structuredClone(checkLegalDocument(kind)),
  })
  const view = mount(LegalDocumentScreen, { props: { title: '隐私政策', ...read('privacy_policy') } })
  await view.setProps(read('privacy_policy'))
  expect(scroll).not.toHaveBeenCalled()
  await view.setProps(read('user_agreement'))
  expect(scroll).toHaveBeenCalledOnce()
})
