import { areaList } from '@vant/area-data'

// Some hundred kilobytes: import it only from what is loaded when a region is chosen.

export interface RegionNode {
  /** Six digits. */
  code: string
  name: string
  /** Empty for a district or county. */
  children: readonly RegionNode[]
}

/** Codes begin with that of the region around them: two digits for the province, four for the city. */
function nodesOf(names: Record<string, string>, ownDigits: number, below: ReadonlyMap<string, RegionNode[]>) {
  return Object.entries(names).map(([code, name]): RegionNode => ({
    code,
    name,
    children: below.get(code.slice(0, ownDigits)) ?? [],
  }))
}

function groupBy(nodes: readonly RegionNode[], digits: number): Map<string, RegionNode[]> {
  const groups = new Map<string, RegionNode[]>()
  for (const node of nodes) {
    const around = node.code.slice(0, digits)
    groups.set(around, [...(groups.get(around) ?? []), node])
  }
  return groups
}

const districts = nodesOf(areaList.county_list, 6, new Map())
const cities = nodesOf(areaList.city_list, 4, groupBy(districts, 4))

/** Provinces, their cities, and the districts and counties of those. */
export const REGION_TREE: readonly RegionNode[] = nodesOf(areaList.province_list, 2, groupBy(cities, 2))

/** "北京市 / 东城区": a city that is its own province is named once. */
export const joinRegionNames = (names: readonly string[]): string =>
  names.filter((name, at) => name && name !== names[at - 1] && name !== '全部地区').join(' / ')
