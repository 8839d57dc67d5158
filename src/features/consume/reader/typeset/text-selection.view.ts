/** Whether the user has selected text that is on screen. A covered page may keep its selection, which has no boxes. */
export function isTextSelected(): boolean {
  const selection = getSelection()
  return selection?.type === 'Range' && selection.getRangeAt(0).getClientRects().length > 0
}

/** Tells when text inside the element becomes selected and when it no longer is. */
export function watchSelection(element: HTMLElement, signal: AbortSignal, onChange: (isActive: boolean) => void) {
  let isActive = false

  function look(): void {
    const selection = getSelection()
    const { anchorNode = null, focusNode = null } = selection ?? {}
    const isInside = selection?.type === 'Range' && (element.contains(anchorNode) || element.contains(focusNode))
    if (isInside === isActive) return
    isActive = isInside
    onChange(isActive)
  }

  document.addEventListener('selectionchange', look, { signal })
  return { isActive: () => isActive }
}
