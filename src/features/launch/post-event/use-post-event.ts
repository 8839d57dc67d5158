/*
 * Keeps a page's poster or report up to date while it is shown, and words what to say when there
 * is no data. Each load cancels the timer and outdates the load before it, then sets the next
 * timer once its own answer is in. A change of visitor stops this cycle and clears the loader, and
 * a sample never enters it.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { useVisitor } from '@/features/account/use-visitor'
import { whileSame } from '@/lib/while-same'
import { onHide, onShow, usePage } from '@/platform/page-host'
import { exactStringField } from '../launch-targets'
import { createPostEventLoader, type PostEventLoadState } from './post-event-loader'
import { postEventAccessMessage, type PostEventResource } from './post-event-texts'

/**
 * Counted from the end of one read to the start of the next, so an answer that takes 2 seconds
 * makes the round 32.
 */
const REFRESH_MS = 30_000

interface PostEventOptions<Data extends { revision: number }> {
  resource: PostEventResource
  fetchResource: Parameters<typeof createPostEventLoader<Data>>[0]
  /** There is no button to read it again, so it is never left to its reader. */
  readsByItself?: boolean
}

const TEXTS: Record<PostEventResource, { missing: string; loading: string; failed: string; stale: string }> = {
  poster: {
    missing: '纪念海报正在准备中，请稍后查看',
    loading: '正在读取纪念海报',
    failed: '纪念海报暂时无法显示，请稍后重试',
    stale: '纪念海报需要重新读取',
  },
  report: {
    missing: '首映报告正在准备中，请稍后查看',
    loading: '正在读取首映报告',
    failed: '首映报告暂时无法显示，请稍后重试',
    stale: '正在读取首映报告',
  },
}

/** What a page shows of an evening that is over. It is read again twice a minute, and nothing of one person stays for the next. */
export function usePostEvent<Data extends { revision: number }>({
  resource,
  fetchResource,
  readsByItself,
}: PostEventOptions<Data>) {
  const { options } = usePage()
  const premiereId = exactStringField(options, 'premiereId')
  /** A preview of how it looks: nothing is read. */
  const isSample = options.visualSeed === '1' && options.visualFixture === 'confirmed'
  const loader = createPostEventLoader(fetchResource)
  const state = shallowRef<PostEventLoadState<Data>>({ status: isSample ? 'ready' : 'loading' })
  const isActive = shallowRef(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  // Number of the current load. Raising it makes an answer still under way count as old.
  let loads = 0

  const message = computed(() => {
    const texts = TEXTS[resource]
    const { status, data } = state.value
    if (isSample) return '预览示例'
    // Data that is already there outranks any status, so a later read doesn't cover it with a
    // message.
    if (data) return null
    if (status === 'idle') return texts.stale
    if (status === 'empty') return texts.missing
    return postEventAccessMessage(resource, state.value, status === 'loading' ? texts.loading : texts.failed)
  })

  function stop(): void {
    loads += 1
    clearTimeout(timer)
  }

  async function load(): Promise<void> {
    if (isSample) return
    stop()
    // Must come after stop, which raises the number; taken earlier, this load would outdate
    // itself.
    const isLatest = whileSame(() => loads)
    const loading = loader.load(premiereId)
    // Shows the loading state at once, along with any data the loader still holds.
    state.value = loader.snapshot()
    const loaded = await loading
    if (!isLatest()) return
    state.value = loaded
    // Without a premiere id there is nothing to repeat.
    if (premiereId) timer = setTimeout(load, REFRESH_MS)
  }

  useVisitor({
    read: () => void ((isActive.value || readsByItself) && load()),
    forget() {
      // Stopping first keeps an answer for the previous visitor from being written over the
      // cleared state.
      stop()
      loader.reset()
      if (!isSample) state.value = loader.snapshot()
    },
  })
  onShow(() => {
    isActive.value = true
    void load()
  })
  onHide(() => {
    isActive.value = false
    // Hiding also drops an answer under way, and showing the page reads again. A page that reads
    // by itself goes on while hidden.
    if (!readsByItself) stop()
  })
  onScopeDispose(stop)

  return { premiereId, isSample, isActive, state, message, load }
}

/** Leads a preview on to the other preview. */
export const postEventQuery = ({ premiereId, isSample }: { premiereId: string; isSample: boolean }) => ({
  premiereId: premiereId || undefined,
  ...(isSample && { visualSeed: 1, visualFixture: 'confirmed' }),
})
