import { defineComponent, h, markRaw, onBeforeUnmount, onMounted, shallowRef, watch, type Component } from 'vue'
import { fetchCode } from '@/platform/late-code'
import { useLayer } from '@/platform/layers'
import { showToast } from '@/platform/messages'
import { readNetworkType } from '@/platform/network'

/** The page has done by then what it was opened for. */
const FETCH_AHEAD_MS = 2000

type PropsOf<Part> = Part extends abstract new (...values: never[]) => { $props: infer Props } ? Props : never

/** One that asks for none of them would hold its page for good when its script gets lost. */
type Closable<Part> = [Extract<keyof PropsOf<Part>, 'onClose' | 'onCancel' | 'onBack'>] extends [never]
  ? 'This sheet emits neither "close" nor "cancel" nor "back"'
  : unknown

/**
 * A sheet or dialog that a tap opens, and that asks to be closed by "close", "cancel" or "back". One that its page opens with
 * `visible` or `open` is fetched ahead, so that it opens at once, and kept after its first opening, so that it leaves as it
 * came. The page is never held by a sheet that isn't there: a way back, or a connection that is lost, closes it.
 */
export function lazySheet<Part extends Component>(load: (() => Promise<{ default: Part }>) & Closable<Part>): Part {
  const sheet = defineComponent({
    inheritAttrs: false,
    // A sheet that stands in the page only while it is open has neither.
    props: { visible: { type: Boolean, default: undefined }, open: { type: Boolean, default: undefined } },
    setup(props, { attrs, slots }) {
      const part = shallowRef<Part>()
      const wasOpened = shallowRef(false)
      let timer: ReturnType<typeof setTimeout> | undefined
      const isOpen = (): boolean => props.visible ?? props.open ?? true

      async function fetchPart(fetching: () => Promise<{ default: Part }> = load): Promise<void> {
        part.value ??= markRaw((await fetching()).default)
      }

      /** Not without a connection: some browsers never ask again for a script that they couldn't get. */
      async function fetchAhead(): Promise<void> {
        if ((await readNetworkType()) !== 'none') await fetchPart().catch(() => undefined)
      }

      function close(): void {
        const listener = attrs.onClose ?? attrs.onCancel ?? attrs.onBack
        if (typeof listener === 'function') listener()
      }

      async function open(): Promise<void> {
        wasOpened.value = true
        try {
          await fetchPart(() => fetchCode(load))
        } catch {
          if (!isOpen()) return
          close()
          // In a browser its user has been asked, and goes on without it.
          if (__PHONE__) showToast({ text: '网络异常，请稍后重试' })
        }
      }

      watch(isOpen, (isWanted) => void (isWanted && open()), { immediate: true })
      // From the tap on there is something that a way back closes.
      useLayer({ back: close, isShown: () => isOpen() && !part.value })
      onMounted(() => {
        timer = setTimeout(() => void fetchAhead(), FETCH_AHEAD_MS)
      })
      onBeforeUnmount(() => clearTimeout(timer))

      return () => {
        if (!part.value || !wasOpened.value) return null
        const given = Object.entries(props).filter(([, value]) => value !== undefined)
        return h(part.value, { ...attrs, ...Object.fromEntries(given) }, slots)
      }
    },
  })
  // It takes what the part takes and hands it on.
  return sheet as unknown as Part
}
