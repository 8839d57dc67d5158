import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { onNetworkChange, readNetworkType } from './network'

/** Whether the phone has no network at the moment. */
export function useOffline(): Readonly<ShallowRef<boolean>> {
  const isOffline = shallowRef(false)
  let isHeard = false
  onScopeDispose(
    onNetworkChange(({ isConnected }) => {
      isHeard = true
      isOffline.value = !isConnected
    }),
  )
  void readNetworkType().then((type) => {
    // A change that was told meanwhile is newer.
    if (!isHeard) isOffline.value = type === 'none'
  })
  return isOffline
}
