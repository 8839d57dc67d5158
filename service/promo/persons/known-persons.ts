/*
 * Holds the persons an owner can give a role, starting from a fixed set of samples. `personsOf`
 * fills an owner's list on first access and returns the stored array, which `keepPerson` then
 * changes in place. Periods are matched by label and by library version, and `withCover` adds the
 * path of a list picture only when a person is described, without storing it.
 */
import type { PersonPeriod, PersonRecord } from '@/features/promo/characters/person-records'
import { hasSamples } from '../../people'
import { STAGES, type Stage } from '../casting'
import { versionOf } from '../library'
import { mediumOf } from '../pictures/pictures'
import type { PromoWorld } from '../promo-world'

/**
 * The order matters to `drawPerson`, which takes faces from the end of this list for new persons,
 * starting with the last.
 */
export const FACES = [
  'qinghe',
  'shenzhou',
  'suyun',
  'jianguo',
  'wanqing',
  'alang',
  'yalan',
  'huaian',
  'zhiwei',
  'mingyuan',
] as const

/** The front of somebody in one age. */
export const portraitOf = (picture: string) => mediumOf(picture, 'front')

export const periodOf = (personId: string, stage: Stage, picture: string): PersonPeriod => ({
  period_id: `${personId}-${stage}`,
  label: STAGES[stage],
  definition: `${STAGES[stage]}时期的样子。`,
  library_version: versionOf(`person-${picture}`),
  media: [portraitOf(picture)],
})

type Sample = [face: string, name: string, stages: Stage[], hasPhotos?: 'photos' | 'broken']

/**
 * Covers the different cases a client has to show: one age or several, photos alone, no photos,
 * and a picture that can't be opened.
 */
const SAMPLES: readonly Sample[] = [
  ['qinghe', '青禾', ['young', 'old'], 'photos'],
  ['shenzhou', '沈舟', ['young', 'old']],
  ['suyun', '苏云', ['young', 'old']],
  ['jianguo', '建国', ['old']],
  ['wanqing', '晚晴', [], 'photos'],
  ['alang', '阿浪', ['young']],
  ['nobody', '无名氏', ['young'], 'broken'],
  ['yalan', '雅兰', ['young', 'old'], 'photos'],
  ['huaian', '怀安', ['young', 'old']],
]

function describeSample([face, name, stages, photos]: Sample): PersonRecord {
  const personId = `person-${face}`
  // Nobody can open a picture that isn't there.
  const photo = photos && mediumOf(photos === 'broken' ? 'lost-photo' : `${face}-young`, 'face')
  return {
    person_id: personId,
    display_name: name,
    display_path: undefined,
    base_media: photo ? [photo] : [],
    periods: stages.map((stage) => periodOf(personId, stage, `${photos === 'broken' ? 'zhiwei' : face}-${stage}`)),
    composition_ref: `composition-${personId}`,
    composition_revision: 1,
    base_library: photo ? versionOf(`photos-${face}`) : null,
  }
}

/** The samples over and over, each time under other names. */
const describeMany = (count: number): PersonRecord[] =>
  Array.from({ length: count }, (_, index) => {
    // The samples are nine, so index 9 is the first one again in round 2, with "-2" after its
    // person id and "2" after its name. Its periods and library versions stay those of the first
    // round.
    const person = describeSample(SAMPLES[index % SAMPLES.length]!)
    const round = Math.floor(index / SAMPLES.length) + 1
    if (round === 1) return person
    return { ...person, person_id: `${person.person_id}-${round}`, display_name: `${person.display_name}${round}` }
  })

/** Everybody that somebody can give a role: complete, with an age missing, with photos alone, with a lost cover. */
export function personsOf({ persons, personCount }: PromoWorld, ownerId: string): PersonRecord[] {
  // The count is used only when the owner has no list yet, so changing it later leaves that
  // owner's persons alone. A count of 0 is respected and gives an empty list.
  const known = persons.get(ownerId) ?? describeMany(personCount ?? (hasSamples(ownerId) ? SAMPLES.length : 0))
  persons.set(ownerId, known)
  return known
}

/** Keeps somebody in the ages in which they were confirmed. */
export function keepPerson(promos: PromoWorld, ownerId: string, found: PersonRecord): void {
  const persons = personsOf(promos, ownerId)
  const index = persons.findIndex((person) => person.person_id === found.person_id)
  // For somebody unknown the index is -1, which yields undefined and leads to the first branch.
  const known = persons[index]
  if (!known) {
    persons.unshift(found)
  } else {
    const versions = new Set(known.periods.map(({ library_version: version }) => version.ref))
    // When every found version is already there, nothing is new, and neither the revision nor
    // `libraryChanges` moves.
    if (found.periods.every(({ library_version: version }) => versions.has(version.ref))) return
    // A found period replaces the known one with the same label; the others stay. If somebody is
    // known young and old and a new old one is found, the known young one is kept and followed by
    // the found old one.
    const others = known.periods.filter((period) => !found.periods.some(({ label }) => label === period.label))
    const periods = [...others, ...found.periods]
    persons[index] = { ...known, periods, composition_revision: known.composition_revision + 1 }
  }
  promos.libraryChanges += 1
}

/** Names the cover, which stands in lists. */
export function withCover(root: string, person: PersonRecord): PersonRecord {
  const { person_id: id, base_media: photos, periods } = person
  const period = periods.find(({ media }) => media.length > 0)
  // A photo of the person goes before the pictures of any age. "base" stands where a period id
  // would, and the route that serves the picture knows it under that same word. With neither
  // photos nor period pictures there is no path, and the person is returned unchanged.
  const [medium, periodId] = photos[0] ? [photos[0], 'base'] : [period?.media[0], period?.period_id]
  const path = medium && `${root}/persons/${id}/media/${periodId}/${medium.media_version_ref}?rendition=thumbnail`
  return path ? { ...person, display_path: path } : person
}
