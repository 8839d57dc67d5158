import type { Ref } from 'vue'

/** The arrow keys, Home and End choose among tabs, and take the focus along. */
export function useTabKeys<Tab extends string>(
  tabs: () => readonly { id: Tab }[],
  chosen: Ref<Tab>,
  buttons: Readonly<Ref<HTMLElement[] | null>>,
) {
  return function moveByKey(event: KeyboardEvent): void {
    const place = tabs().findIndex(({ id }) => id === chosen.value)
    const places: Record<string, number> = {
      ArrowLeft: place - 1,
      ArrowRight: (place + 1) % tabs().length,
      Home: 0,
      End: -1,
    }
    const next = places[event.key]
    if (next === undefined) return
    event.preventDefault()
    chosen.value = tabs().at(next)?.id ?? chosen.value
    buttons.value?.at(next)?.focus()
  }
}
