import { watch, type Ref } from 'vue'
import { lastControl } from '@/platform/last-control'
import { onHide, onShow } from '@/platform/page-host'

/** Takes the focus along to the same row when another frame is shown, also while the page is hidden. */
export function useFrameFocus(
  shownId: Readonly<Ref<number | null>>,
  body: Readonly<Ref<HTMLElement | null | undefined>>,
) {
  const rows = (): HTMLElement[] => Array.from(body.value?.querySelectorAll<HTMLElement>('[data-hub-key]') ?? [])
  const focusRow = (key: string): void =>
    rows()
      .find((row) => row.dataset.hubKey === key)
      ?.focus({ preventScroll: true })

  let focused: string | undefined
  watch(shownId, () => void (focused = rows().find((row) => row.matches(':focus'))?.dataset.hubKey))
  watch(shownId, () => focused && focusRow(focused), { flush: 'post' })

  /** The row by which the page was left. */
  let wayOut: string | undefined
  onHide(() => {
    const control = lastControl()
    wayOut = rows().find((row) => row === control)?.dataset.hubKey
  })
  onShow(() => wayOut && focusRow(wayOut))
}
