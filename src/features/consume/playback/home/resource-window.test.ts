/*
 * Checks how the resource window prepares the entries on both sides of the active one, counts
 * hits, cancels and failures, and lets go of what is no longer needed. `openWindow` stands in for
 * the sources of descriptors and pictures and keeps their callbacks by name, so each test decides
 * when an answer comes and what it says. `show` turns both neighbours and the counters into one
 * line of text, which most expectations compare.
 */
import { expect, it } from 'vitest'
import { sampleAd, sampleEntry, samplePreview } from '../../../../../tests/support/home-feed'
import type { FeedContentItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { createResourceWindow, type ResourceWindowOptions } from './resource-window'

/**
 * Without a video the picture is all there is to prepare: 'rain' gets the address 'rain.jpg'.
 */
const pictured = (name: string): FeedContentItem =>
  sampleEntry(name, { previewPlayback: null, previewPosterUrl: `${name}.jpg` })

/** A window whose descriptors and pictures arrive when the test says so. */
function openWindow(options: Partial<ResourceWindowOptions> = {}) {
  // A new request for the same name replaces the stored callback, so comparing callbacks tells
  // whether the window asked again.
  const descriptors = new Map<string, (descriptor: PlaybackDescriptor | null) => void>()
  const pictures = new Map<string, (isLoaded: boolean) => void>()
  const cancelled: string[] = []
  const resources = createResourceWindow({
    policy: 'resource-window',
    ensureDescriptor: ({ releaseId }) => new Promise((resolve) => void descriptors.set(releaseId, resolve)),
    preloadPoster(url, onDone) {
      pictures.set(url, onDone)
      // Only notes the address. The callback stays in `pictures`, so a test can still let a
      // cancelled picture answer late.
      return { cancel: () => cancelled.push(url) }
    },
    posterUrlFor: (item) => (item.itemType === 'content' ? item.previewPosterUrl : null),
    ...options,
  })
  // Reads previous, then next, with '-' for an empty slot, as in '- | night failed (0 hits, 0
  // cancels, 1 failures)'.
  const show = () => {
    const { previous, next, metrics } = resources.getSnapshot()
    const slots = [previous, next].map((slot) => (slot ? `${slot.feedItemId.replace('feed-', '')} ${slot.state}` : '-'))
    return `${slots.join(' | ')} (${metrics.hits} hits, ${metrics.cancels} cancels, ${metrics.failures} failures)`
  }
  // Leaving the descriptor out gives the sample one, while null is passed on as "no address". A
  // name nobody asked for is skipped.
  const answer = async (name: string, descriptor: PlaybackDescriptor | null = samplePreview(name)) => {
    descriptors.get(name)?.(descriptor)
    // A timer runs after the promise callbacks that are already queued, so the window has dealt
    // with the answer before the test looks.
    await new Promise((resolve) => setTimeout(resolve))
  }
  return { resources, show, answer, descriptors, pictures, cancelled }
}

const [rain, night] = [sampleEntry('rain'), sampleEntry('night')]
const train = sampleEntry('train', { previewPosterUrl: 'train.jpg' })

it('makes both neighbours ready, and counts who goes where everything is', async () => {
  const { resources, show, answer, pictures } = openWindow()
  resources.syncWindow(1, [rain, night, train])
  await answer('train', { ...samplePreview('train'), generation: 4 })
  // The descriptor is there but the picture is not, and ready needs both.
  expect(resources.getSnapshot().next?.state).toBe('preloading')
  pictures.get('train.jpg')?.(true)
  expect(show()).toBe('rain preloading | train ready (0 hits, 0 cancels, 0 failures)')
  expect(resources.getSnapshot().next?.generation).toBe(4)
  // Rain is still preloading, so going there is no hit; train is ready and makes the one hit.
  resources.noteActivation('feed-rain')
  resources.noteActivation('feed-train')
  resources.syncWindow(2, [rain, night, train])
  // Moving to index 2 dropped rain while it was loading, which is the one cancel. Its late answer
  // changes nothing.
  await answer('rain')
  expect(show()).toBe('night preloading | - (1 hits, 1 cancels, 0 failures)')
})

// Each row holds the end of the title, the options of the window, and the arguments for
// `syncWindow`. The last two rows use a list whose neighbours would otherwise be prepared, so only
// the option can be what stops them.
it.each<[string, Partial<ResourceWindowOptions>, Parameters<ReturnType<typeof createResourceWindow>['syncWindow']>]>([
  ['beyond the ends', {}, [0, [rain]]],
  ['for ads', {}, [1, [sampleAd, rain, sampleAd]]],
  ['for works with neither video nor picture', {}, [0, [rain, sampleEntry('night', { previewPlayback: null })]]],
  ['in a build that prepares nothing', { policy: 'off' }, [1, [rain, night, train]]],
  ['while the network is needed', { isBudgetConstrained: () => true }, [1, [rain, night, train]]],
])('prepares nothing %s', (_name, options, [index, items]) => {
  const { resources, show } = openWindow(options)
  resources.syncWindow(index, items)
  expect(show()).toBe('- | - (0 hits, 0 cancels, 0 failures)')
})

it('prepares a neighbour anew when its video changes, not its title', () => {
  const { resources, show, descriptors } = openWindow()
  resources.syncWindow(0, [rain, night])
  const first = descriptors.get('night')
  // The copy is a new object with another title, so comparing by reference would ask again here.
  // Only the new generation below does, and the request it replaces counts as a cancel.
  const publicContentCard = { ...night.publicContentCard, title: '夜车' }
  resources.syncWindow(0, [rain, { ...night, publicContentCard }])
  expect(descriptors.get('night')).toBe(first)
  resources.syncWindow(0, [rain, { ...night, previewPlayback: { ...samplePreview('night'), generation: 2 } }])
  expect(descriptors.get('night')).not.toBe(first)
  expect(show()).toBe('- | night preloading (0 hits, 1 cancels, 0 failures)')
})

// In the last row the replaced `ensureDescriptor` stores no callback, so `answer` only waits for
// the rejection to be handled.
it.each<[string, Partial<ResourceWindowOptions>, PlaybackDescriptor | null]>([
  ['no address', {}, null],
  ['the address of another video', {}, samplePreview('rain')],
  ['a broken connection', { ensureDescriptor: () => Promise.reject(new Error('offline')) }, null],
])('gives a neighbour up after %s, and does not ask again', async (_name, options, descriptor) => {
  const { resources, show, answer } = openWindow(options)
  resources.syncWindow(0, [rain, night])
  await answer('night', descriptor)
  // Going to a failed neighbour is no hit, and the same list again neither clears the failure nor
  // counts it twice.
  resources.noteActivation('feed-night')
  resources.syncWindow(0, [rain, night])
  expect(show()).toBe('- | night failed (0 hits, 0 cancels, 1 failures)')
})

it('loads the picture that stands for a video, and stops when nobody needs it any more', () => {
  const { resources, show, pictures, cancelled } = openWindow()
  resources.syncWindow(1, [pictured('rain'), night, pictured('train')])
  pictures.get('rain.jpg')?.(true)
  expect(show()).toBe('rain ready | train preloading (0 hits, 0 cancels, 0 failures)')
  // Rain is unchanged and stays ready, while train has a new address: 'train.jpg' is cancelled and
  // 'new.jpg' begins. The empty list then cancels 'new.jpg' but not rain's picture, which has
  // already loaded.
  resources.syncWindow(1, [pictured('rain'), night, { ...pictured('train'), previewPosterUrl: 'new.jpg' }])
  resources.syncWindow(0, [])
  // An answer after the cancel is ignored, so no failure is counted.
  pictures.get('new.jpg')?.(false)
  expect(cancelled).toEqual(['train.jpg', 'new.jpg'])
  expect(show()).toBe('- | - (0 hits, 2 cancels, 0 failures)')
})

it('tells every change until it ends', () => {
  const { resources, show, cancelled } = openWindow()
  const heard: string[] = []
  resources.subscribe(() => heard.push(show()))
  resources.syncWindow(0, [night, pictured('rain')])
  resources.dispose()
  resources.syncWindow(0, [rain, night])
  // The sets compare which texts were heard, not how often. The cancel made by `dispose` is
  // missing among them, so listeners hear nothing of it, though the counter below shows it.
  expect(new Set(heard)).toEqual(new Set(['- | rain preloading (0 hits, 0 cancels, 0 failures)']))
  // The `syncWindow` after `dispose` has prepared nothing: both slots stay empty.
  expect([show(), cancelled]).toEqual(['- | - (0 hits, 1 cancels, 0 failures)', ['rain.jpg']])
})
