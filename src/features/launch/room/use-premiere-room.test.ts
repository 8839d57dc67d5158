/*
 * Runs the room's composable, and in two tests its view, against premieres ordered through a
 * development endpoint. `openRoom` opens a phone for one person, orders the premiere and opens the
 * page with its id; `sees` then waits until the screen has the expected name. Time is real here,
 * so whatever depends on an answer is awaited with `eventually`.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { eventually, openVoicePhone } from '../../../../tests/support/voice-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import PremiereRoomView from './PremiereRoomView.vue'
import { usePremiereRoom } from './use-premiere-room'

afterEach(closePageSetups)

async function openRoom(order: object) {
  const phone = await openVoicePhone({ as: 'chenmo' })
  const { premiereId } = await phone.call('POST', '/dev/premieres', order)
  const page = openPageSetup(usePremiereRoom, { premiereId: String(premiereId), role: 'viewer' })
  const { scenes } = page.result
  const sees = (screen: string) =>
    eventually(() => expect(scenes.screen.value ?? scenes.status.value.text).toBe(screen))
  return { phone, ...page, ...page.result, sees }
}

it('lets nothing of one person stay for the next, and says what is missing without one', async () => {
  const { phone, sees, interactions, controller } = await openRoom({ inSeconds: 600 })
  await sees('theater')
  // Opened for the first person, so that the check after the change of account has something that
  // must be gone.
  interactions.comments.toggle()
  await phone.signIn('heqingshan')
  await eventually(() => expect(controller.state.value.connected).toBe(true))
  expect(interactions.comments.isOpen.value).toBe(false)
  getConsumerSession().clearSession()
  // Without an account there is no screen, so `sees` compares the status text instead.
  await sees('登录后即可进入放映厅')
  await phone.signIn('chenmo')
  await sees('theater')
})

it('asks nobody any more while the page is hidden, and begins anew when it is shown', async () => {
  const { phone, sees, hide, show, isReady } = await openRoom({ inSeconds: 600 })
  await sees('theater')
  hide()
  await eventually(() => expect(isReady.value).toBe(false))
  // Counted only once the room is no longer ready, so the calls made before hiding don't disturb
  // the comparison.
  const count = phone.sent.length
  await new Promise((resolve) => setTimeout(resolve, 3200))
  // Only calls that mention a premiere must stop; others may go on.
  expect(phone.sent.slice(count).filter((call) => call.includes('premiere'))).toEqual([])
  show()
  await eventually(() => expect(isReady.value).toBe(true))
  expect(phone.sent.length).toBeGreaterThan(count)
})

it('keeps the theater out of reach while its author has the word', async () => {
  const { result: room, sees } = await openRoom({ kind: 'items', inSeconds: 40 })
  await sees('theater')
  const view = mount(PremiereRoomView, { props: { room }, global: { stubs: { RoomStage: true } } })
  await eventually(() => expect(view.text()).toContain('主创就位'))
  expect(view.get('.room__screen').attributes()).toHaveProperty('inert')
  view.unmount()
})

it('says after some seconds that the film doesn’t come, also before the closed curtain', async () => {
  const { result: room } = await openRoom({ kind: 'stitched', inSeconds: -20 })
  const stubs = { RoomStage: true, PremiereMediaSurface: true }
  const view = mount(PremiereRoomView, { props: { room }, global: { stubs } })
  // The notice comes after 5 seconds without a picture, while a closed curtain opens by itself
  // after 10. Both can be seen together only in between, which the next check relies on.
  await eventually(() => expect(view.text()).toContain('正片加载较慢'))
  expect(room.scenes.curtain.value?.motion).toBe('closed')
  view.unmount()
})
