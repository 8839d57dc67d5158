/*
 * Supplies the assets a preview starts with, one of each kind, and the picture that stands for
 * every finished drawing of a kind. Each call builds new records, so two ports do not share them.
 */
import type { AssetKind, AssetLibraryRecord, AssetMediaRef } from './asset-records'

const PICTURES: Record<AssetKind, string> = {
  character: '/static/asset-library/youth-front.png',
  prop: '/static/promo-creation/guides/prop.webp',
  scene: '/static/promo-creation/guides/scene.webp',
}

/**
 * The media id depends on the kind alone, so all ages of a character share one.
 */
export const samplePictureOf = (kind: AssetKind): AssetMediaRef => ({
  mediaId: `sample-${kind}`,
  url: PICTURES[kind],
  origin: 'local-preview',
})

/**
 * The given words come last and win over the defaults. The id is made from the kind, so a second
 * sample of a kind needs an id of its own. Characters have no single result, as their pictures are
 * kept by age in the variants.
 */
const sampleOf = (kind: AssetKind, day: string, words: Partial<AssetLibraryRecord>): AssetLibraryRecord => ({
  assetId: `sample-${kind}`,
  revision: 1,
  kind,
  mode: 'ai',
  name: '',
  description: '',
  createdAt: `${day}T08:00:00.000Z`,
  updatedAt: `${day}T08:00:00.000Z`,
  traits: [],
  periods: [],
  sourcePeriod: null,
  sourcePhotos: {},
  authorization: false,
  city: '',
  year: '',
  era: '',
  variants: {},
  result: kind === 'character' ? null : samplePictureOf(kind),
  voice: null,
  generation: null,
  engineRef: null,
  ...words,
})

/** What the library holds before anybody has made something. */
export const sampleAssets = (): AssetLibraryRecord[] => [
  sampleOf('character', '2026-03-05', {
    name: '林知遥',
    description: '总把没说出口的话写进信里。',
    traits: ['女性', '短发', '温柔'],
    periods: ['youth'],
    variants: { youth: samplePictureOf('character') },
  }),
  sampleOf('prop', '2026-03-04', {
    name: '码头的红灯笼',
    description: '灯面褪了色，每到涨潮那夜还会亮起来。',
    era: '1980年代',
  }),
  sampleOf('scene', '2026-03-03', {
    name: '河边灯会',
    description: '灯顺着水走，远处有人唱歌。',
    city: '安庆市',
    year: '1998',
  }),
]
