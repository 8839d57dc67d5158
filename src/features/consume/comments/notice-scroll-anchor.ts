import { nextTick, useId, watch, type Ref } from 'vue'

/** Brings the row with this element id into view, and gives it the focus, as soon as it is on screen. */
export function useNoticeScrollAnchor(
  prefix: string,
  focusId: () => string | undefined,
  list: Readonly<Ref<HTMLElement | null>>,
): string {
  const anchorId = `${prefix}-${useId()}`
  watch(
    focusId,
    async (id) => {
      if (!id) return
      await nextTick()
      const row = list.value?.querySelector<HTMLElement>(`[id="${anchorId}"]`)
      row?.scrollIntoView({ block: 'center' })
      row?.focus({ preventScroll: true })
    },
    { immediate: true, flush: 'post' },
  )
  return anchorId
}
