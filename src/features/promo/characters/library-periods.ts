import type { PersonPreview, PersonPreviewPeriod } from './person-library-types'
import { findPeriodByLabel, previewPeriodId } from './person-periods'
import type { PersonPeriod, PersonRecord } from './person-records'

/** One age of a person in the library, and the period whose pictures it shows. */
export interface LibraryPeriod {
  preview: PersonPreviewPeriod
  /** Missing where the library has nothing. */
  periodId?: string
}

const REFERENCE_LABEL = '人物参考'

export const missingPeriod = (label: string, state: 'missing' | 'loading' = 'missing'): PersonPreviewPeriod => ({
  id: `missing-${label}`,
  label,
  required: true,
  definition: '',
  state,
  images: [],
})

function savedPeriod(label: string, period: PersonPeriod, required: boolean): LibraryPeriod {
  const { definition, library_version: library, media, period_id: periodId } = period
  const id = previewPeriodId(label, period)
  const source = { library, media }
  return { preview: { id, label, required, definition, state: 'loading', images: [], source }, periodId }
}

/** The ages that a role needs. */
export const requiredPeriods = (periods: readonly PersonPeriod[], labels: readonly string[]): LibraryPeriod[] =>
  labels.map((label) => {
    const period = findPeriodByLabel(periods, label)
    return period ? savedPeriod(label, period, true) : { preview: missingPeriod(label) }
  })

/** All that the library has of a person: what the role needs, other ages, and the photos it began with. */
export function libraryPeriods(person: PersonRecord, labels: readonly string[]): LibraryPeriod[] {
  const used = new Set(labels.map((label) => findPeriodByLabel(person.periods, label)))
  const others = person.periods.filter((period) => !used.has(period))
  const base: LibraryPeriod = {
    preview: {
      id: 'base',
      label: REFERENCE_LABEL,
      required: false,
      state: 'loading',
      images: [],
      definition: '已有人物基础照片，参考照片不代替本片所需时期。',
      source: { media: person.base_media },
    },
    periodId: 'base',
  }
  return [
    ...requiredPeriods(person.periods, labels),
    ...others.map((period) => savedPeriod(period.label, period, false)),
    ...(person.base_media.length > 0 ? [base] : []),
  ]
}

/** Where the sheet opens, and what it says there. */
export function introduceLibraryPerson(
  person: PersonRecord,
  periods: readonly PersonPreviewPeriod[],
): Pick<PersonPreview, 'message' | 'initialPeriod'> {
  const isOnlyReference =
    person.base_media.length > 0 && periods.every((period) => !period.required || period.state === 'missing')
  if (!isOnlyReference) return { message: '' }
  return { message: '本片所需时期尚未准备，可先查看已有参考，再补齐所需时期', initialPeriod: REFERENCE_LABEL }
}
