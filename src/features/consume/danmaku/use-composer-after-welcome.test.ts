/*
 * Plays a page whose composer gives way to the welcome reward and comes back after it. openPage
 * runs the composable in a page setup, with refs for the composer and the page, and welcome
 * presents a reward for that same page.
 */
import { ref } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { welcomePresentation } from '@/features/account/welcome-reward/welcome-presentation'
import { usePage } from '@/platform/page-host'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useComposerAfterWelcome } from './use-composer-after-welcome'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  closePageSetups()
  welcomePresentation.value = undefined
  vi.useRealTimers()
})

function openPage() {
  const [isOpen, isPageShown] = [ref(false), ref(true)]
  const page = openPageSetup(() => {
    useComposerAfterWelcome({
      isOpen: () => isOpen.value,
      isPageShown: () => isPageShown.value,
      open: () => void (isOpen.value = true),
      close: () => void (isOpen.value = false),
    })
    // The reward has to name this very page object, since the composable compares pages by
    // identity.
    return usePage()
  }).result
  const offer = { userId: 'ana', isCurrent: () => true, read: async () => null }
  const welcome = () => void (welcomePresentation.value = { page, offer, amount: 100 })
  return { isOpen, isPageShown, welcome }
}

it.each(['before', 'after'])('opens the composer again that was opened %s the welcome reward', async (order) => {
  const { isOpen, welcome } = openPage()
  if (order === 'before') isOpen.value = true
  welcome()
  if (order === 'after') isOpen.value = true
  // Checked without waiting for a tick: the composer closes in the same step in which reward and
  // open composer meet, whichever came first.
  expect(isOpen.value).toBe(false)
  welcomePresentation.value = undefined
  await vi.advanceTimersByTimeAsync(1000)
  expect(isOpen.value).toBe(true)
})

// First no composer was open, so nothing is waiting when the reward leaves. Then one was, but the
// page is hidden before the delay is over, and the page is looked at when the timer fires.
it('opens none for whoever goes on to another page, or had written nothing', async () => {
  const { isOpen, isPageShown, welcome } = openPage()
  welcome()
  welcomePresentation.value = undefined
  await vi.advanceTimersByTimeAsync(1000)
  expect(isOpen.value).toBe(false)
  isOpen.value = true
  welcome()
  welcomePresentation.value = undefined
  isPageShown.value = false
  await vi.advanceTimersByTimeAsync(1000)
  expect(isOpen.value).toBe(false)
})
