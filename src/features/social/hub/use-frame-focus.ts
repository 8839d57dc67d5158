import { watch, type Ref } from 'vue'

/** Takes the focus along to the same row when another frame is shown. */
export function useFrameFocus(
  shownId: Readonly<Ref<number | null>>,
  body: Readonly<Ref<HTMLElement | null | undefined>>,
) {
  let key: string | undefined
  watch(shownId, () => {
    key = body.value?.querySelector<HTMLElement>('[data-hub-key]:focus')?.dataset.hubKey
  })
  watch(
    shownId,
    () => {
      if (!key) return
      const rows = body.value?.querySelectorAll<HTMLElement>('[data-hub-key]') ?? []
      Array.from(rows)
        .find((row) => row.dataset.hubKey === key)
        ?.focus({ preventScroll: true })
    },
    { flush: 'post' },
  )
}
