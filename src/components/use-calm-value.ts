import { onScopeDispose, shallowRef, watch, type Ref } from 'vue'

const UNNOTICED_MS = 400

/** Follows a value, but passes over what nobody needs to know of, as long as it is over within a moment. */
export function useCalmValue<Value>(
  source: Readonly<Ref<Value>>,
  mayPass: (next: Value, previous: Value) => boolean,
): Readonly<Ref<Value>> {
  const shown = shallowRef(source.value)
  let timer: ReturnType<typeof setTimeout> | undefined
  const show = (): void => void (shown.value = source.value)
  watch(source, (next, previous) => {
    clearTimeout(timer)
    if (mayPass(next, previous)) timer = setTimeout(show, UNNOTICED_MS)
    else show()
  })
  onScopeDispose(() => clearTimeout(timer))
  return shown
}
