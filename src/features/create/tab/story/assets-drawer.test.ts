/*
 * Runs the drawer with a focused story but no project, and switches the contract on and off while
 * it is open.
 */
import { expect, it } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { createAssetsDrawer } from './assets-drawer'

it('makes room for the contract, and stays away when that is gone', () => {
  const hasContract = shallowRef(false)
  const page = effectScope()
  const drawer = page.run(() =>
    createAssetsDrawer({
      focusedStoryId: () => 's',
      project: () => null,
      isRestoring: () => false,
      hasContract: () => hasContract.value,
    }),
  )!
  drawer.openAt('characters')
  expect(drawer.isOpen.value).toBe(true)
  hasContract.value = true
  // No tick is awaited, so this holds only while the drawer's contract watcher runs synchronously.
  expect(drawer.isOpen.value).toBe(false)
  hasContract.value = false
  expect(drawer.isOpen.value).toBe(false)
  page.stop()
})
