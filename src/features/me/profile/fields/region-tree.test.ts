/*
 * Walks the whole region tree and puts each complete choice through findDraftFault, so that no
 * offered region is too long to save. A second test covers how names are joined.
 */
import { expect, it } from 'vitest'
import { findDraftFault } from '../draft-fault'
import { EMPTY_PROFILE_DRAFT } from '../profile-draft'
import { joinRegionNames, REGION_TREE, type RegionNode } from './region-tree'

/**
 * A node without children ends a way; others pass the way so far down to their children.
 */
const waysTo = (nodes: readonly RegionNode[], way: readonly RegionNode[] = []): RegionNode[][] =>
  nodes.flatMap((node) => (node.children.length > 0 ? waysTo(node.children, [...way, node]) : [[...way, node]]))

it('offers only regions that can be saved', () => {
  const ways = waysTo(REGION_TREE)
  const faults = ways.map((way) => {
    const region = joinRegionNames(way.map(({ name }) => name))
    const regionCodes = way.map(({ code }) => code)
    return findDraftFault({ ...EMPTY_PROFILE_DRAFT, displayName: '林晚', region, regionCodes }, '2026-03-05')
  })
  expect(ways.length).toBeGreaterThan(3000)
  expect(new Set(faults)).toEqual(new Set([null]))
  // A city without districts would end its way after two steps and add a 2 here.
  expect(new Set(ways.map((way) => way.length))).toEqual(new Set([3]))
})

it('names a region once', () => {
  expect(joinRegionNames(['北京市', '北京市', '东城区'])).toBe('北京市 / 东城区')
  expect(joinRegionNames(['广东省', '全部地区', ''])).toBe('广东省')
})
