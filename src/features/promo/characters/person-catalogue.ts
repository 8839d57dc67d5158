import { ref, shallowRef } from 'vue'
import { keepUnchanged } from '@/lib/keep-unchanged'
import type { PersonPage, PersonRecord } from './person-records'

/** Each person once: at the first place, as told last. */
function uniquePersons(persons: readonly PersonRecord[]): PersonRecord[] {
  return [...new Map(persons.map((person) => [person.person_id, person])).values()]
}

export type PersonCatalogue = ReturnType<typeof createPersonCatalogue>

/** The creator's library, as far as it was read. */
export function createPersonCatalogue() {
  const items = shallowRef<readonly PersonRecord[]>([])
  const cursor = ref<string | null>(null)
  const ready = ref(false)
  /** Those on the pages since the first one. */
  const seen = new Set<string>()

  const set = (persons: readonly PersonRecord[]): void => {
    items.value = keepUnchanged(items.value, uniquePersons(persons))
  }
  function turnTo(page: PersonPage, isFirst: boolean): void {
    if (isFirst) seen.clear()
    page.items.forEach((person) => seen.add(person.person_id))
    cursor.value = page.next_cursor
    ready.value = true
  }
  function merge(page: PersonPage, isFirst: boolean): void {
    turnTo(page, isFirst)
    const persons = isFirst ? [...page.items, ...withoutThoseOf(page)] : [...items.value, ...page.items]
    // After the last page it is known who isn't in the library any more.
    set(page.next_cursor === null ? persons.filter((person) => seen.has(person.person_id)) : persons)
  }
  const withoutThoseOf = (page: PersonPage): PersonRecord[] =>
    items.value.filter((known) => !page.items.some((person) => person.person_id === known.person_id))

  return {
    items,
    cursor,
    ready,
    merge,
    /** Shows this page and nobody else. */
    open(page: PersonPage): void {
      turnTo(page, true)
      set(page.items)
    },
    find: (personId: string): PersonRecord | undefined => items.value.find((person) => person.person_id === personId),
    add: (person: PersonRecord): void =>
      set([...items.value.filter((known) => known.person_id !== person.person_id), person]),
    startAnew: (): void => void (ready.value = false),
    reset(): void {
      items.value = []
      cursor.value = null
      ready.value = false
      seen.clear()
    },
  }
}
