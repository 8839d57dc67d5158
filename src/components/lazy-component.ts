import { defineAsyncComponent, type Component } from 'vue'
import { fetchCode } from '@/platform/late-code'

const RETRY_MS = 1500

/** A part that is loaded when it is first shown. A lost connection only delays it: the viewer has asked for it already. */
export const lazyComponent = <Part extends Component>(load: () => Promise<{ default: Part }>) =>
  defineAsyncComponent<Part>({
    loader: async () => (await fetchCode(load)).default,
    // In a browser its user has decided to go on without it.
    onError: (_error, retry, fail) => void (__PHONE__ ? setTimeout(retry, RETRY_MS) : fail()),
  })
