/*
 * Merges two pages of stories and checks that each story stays once: a published version replaces
 * an unpublished one, an unpublished one doesn't replace a published one, and a story without a
 * production version is left out.
 */
import { expect, it } from 'vitest'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import { mergeSources } from './read-sources'

const story = (assetId: string, productionVersionId: string | null, publishedReleaseId: string | null) =>
  ({
    assetId,
    productionVersionId,
    publishedReleaseId,
    title: assetId,
    coverUrl: null,
    coverMediaId: null,
  }) as MineStoryItem

it('keeps each story once, as its readers know it', () => {
  const first = mergeSources([], [story('a', 'a1', 'r1'), story('b', 'b1', null), story('c', null, 'r3')])
  const both = mergeSources(first, [story('a', 'a2', null), story('b', 'b2', 'r2')])
  expect([first, both].map((sources) => sources.map(({ versionId }) => versionId))).toEqual([
    ['a1', 'b1'],
    ['a1', 'b2'],
  ])
})
