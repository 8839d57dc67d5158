import { readonly, ref } from 'vue'

const expanded = ref(false)

/** Whether the composer is open. All pages that show it share the answer. */
export function useCreateComposerShell() {
  return {
    expanded: readonly(expanded),
    expandFromFab: (): void => void (expanded.value = true),
    collapse: (): void => void (expanded.value = false),
  }
}
