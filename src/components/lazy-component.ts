import { defineAsyncComponent, type Component } from 'vue'

const RETRY_MS = 1500

/** A part that is loaded when it is first shown. A lost connection only delays it: the viewer has asked for it already. */
export const lazyComponent = <Part extends Component>(load: () => Promise<{ default: Part }>) =>
  defineAsyncComponent<Part>({
    loader: async () => (await load()).default,
    onError: (_error, retry) => void setTimeout(retry, RETRY_MS),
  })
