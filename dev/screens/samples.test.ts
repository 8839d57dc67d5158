import { expect, it } from 'vitest'
import { SCREENS } from './samples'

it('has every screen in the gallery', () => {
  const files = Object.keys(import.meta.glob('/src/**/*Screen.vue'))
  const names = files.map((file) => file.slice(file.lastIndexOf('/') + 1, -'.vue'.length))
  expect(names.filter((name) => !(name in SCREENS))).toEqual([])
})
