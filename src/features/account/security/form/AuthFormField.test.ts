/*
 * Mounts the verification screen on top of useSmsChallenge and checks that a refused submit puts
 * the focus into the code field.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { defineComponent, h, nextTick } from 'vue'
import { useSmsChallenge } from '../../sign-in/use-sms-challenge'
import ChangePhoneVerifyScreen from '../ChangePhoneVerifyScreen.vue'

it('leads back to the field that was wrong, once it can be typed in again', async () => {
  const page = mount(
    defineComponent(() => {
      const { form, countdown, submit, showFailure } = useSmsChallenge()
      const refuse = async (): Promise<void> => {
        // Lets the submitting state be rendered first, so that the failure comes in a later
        // render.
        await nextTick()
        showFailure({ kind: 'empty_code' })
      }
      const onSubmit = () => submit(refuse)
      return () =>
        h(ChangePhoneVerifyScreen, {
          form,
          countdown: countdown.value,
          maskedPhone: '138****0001',
          code: form.code,
          onSubmit,
        })
    }),
    { attachTo: document.body },
  )
  await page.get('form').trigger('submit')
  // Polled because the focus moves some renders after the submit; it can move only while the page
  // is attached to the document.
  await expect.poll(() => document.activeElement?.getAttribute('aria-label')).toBe('短信验证码')
  page.unmount()
})
