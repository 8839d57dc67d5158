/*
 * Pins down how a preset and a visibility are read together, and the labels shown for them.
 */
import { expect, it } from 'vitest'
import { publishScopeLabel, releasePresetLabel, resolveReleasePreset } from './release-presets'

// A known preset beats the visibility. An unknown one gives way to a private draft but otherwise
// reads as 'other', and with neither value the work is public.
it.each([
  ['friends', 'private', 'friends'],
  ['everyone', 'private_draft', 'private'],
  ['followers', 'public_candidate', 'other'],
  [undefined, 'friends', 'friends'],
  [undefined, 'public_candidate', 'public'],
  [undefined, undefined, 'public'],
])('reads the preset %s with the visibility %s as %s', (releasePreset, visibility, preset) => {
  expect(resolveReleasePreset({ releasePreset, visibility })).toBe(preset)
})

it('names who may see a work', () => {
  expect(releasePresetLabel('private', undefined)).toBe('仅自己可见')
  expect(publishScopeLabel('unlisted')).toBe('链接可见')
  expect(publishScopeLabel('')).toBe('发布范围待确认')
})
