import { defineComponent, h, markRaw, onBeforeUnmount, onMounted, shallowRef, watch, type Component } from 'vue'
import { showToast } from '@/platform/messages'
import { useLayer } from '@/platform/layers'
import { readNetworkType } from '@/platform/network'

/** The page has done by then what it was opened for. */
const FETCH_AHEAD_MS = 2000

/**
 * A sheet that its page opens with `visible` and that asks to be closed by its event "close". It is fetched ahead, so that it
 * opens at once, and kept after its first opening, so that it leaves as it came. The page is never held by a sheet that
 * isn't there: a way back, or a connection that is lost, closes it.
 */
export function lazySheet<Part extends Component>(load: () => Promise<{ default: Part }>): Part {
  const sheet = defineComponent({
    inheritAttrs: false,
    props: { visible: Boolean },
    setup(props, { attrs }) {
      const part = shallowRef<Part>()
      const wasOpened = shallowRef(false)
      let timer: ReturnType<typeof setTimeout> | undefined

      async function fetchPart(): Promise<void> {
        part.value ??= markRaw((await load()).default)
      }

      /** Not without a connection: some browsers never ask again for a script that they couldn't get. */
      async function fetchAhead(): Promise<void> {
        if ((await readNetworkType()) !== 'none') await fetchPart().catch(() => undefined)
      }

      function close(): void {
        if (typeof attrs.onClose === 'function') attrs.onClose()
      }

      async function open(): Promise<void> {
        wasOpened.value = true
        try {
          await fetchPart()
        } catch {
          if (!props.visible) return
          close()
          showToast({ text: '网络异常，请稍后重试' })
        }
      }

      watch(
        () => props.visible,
        (isVisible) => void (isVisible && open()),
        { immediate: true },
      )
      // From the tap on there is something that a way back closes.
      useLayer({ back: close, isShown: () => props.visible && !part.value })
      onMounted(() => {
        timer = setTimeout(() => void fetchAhead(), FETCH_AHEAD_MS)
      })
      onBeforeUnmount(() => clearTimeout(timer))

      return () => (part.value && wasOpened.value ? h(part.value, { ...attrs, ...props }) : null)
    },
  })
  // It takes what the part takes and hands it on.
  return sheet as unknown as Part
}
