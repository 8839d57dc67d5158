/*
 * Keeps the list of character requests and sends the creator's feedback on them, one step at a
 * time. `bind` comes first for each production and makes the api that the other methods use. The
 * list arrives in two ways, read by `refresh` or handed to `observe`, and both end in `take`.
 * `feedback` and `recover` go through `act`, which works out whether the step has settled and then
 * reads the list again. Results that arrive after a change of production or api are dropped.
 */
import { shallowReactive } from 'vue'
import { showToast } from '@/platform/messages'
import type { PromoCharacterRequest } from '../../workbench/records/character-request'
import type { PromoCharacterReviewApi } from '../preparation/character-review-api'
import type { BusyFlag, FlowCore, FlowOf } from './flow-core'

interface ReviewParts {
  core: FlowCore
  flow: FlowOf<never>
  /** The production is ready, and nothing has to be checked first. */
  isOpen(): boolean
  createApi(productionId: string, ownerId: string): PromoCharacterReviewApi
}

interface CharacterReview {
  items: readonly PromoCharacterRequest[]
  isReady: boolean
  isPending: boolean
  isRetryReady: boolean
  error: string
}

const NOTHING: CharacterReview = { items: [], isReady: false, isPending: false, isRetryReady: false, error: '' }

const succeeds = (step: Promise<unknown>): Promise<boolean> =>
  step.then(
    () => true,
    () => false,
  )

export type FlowCharacterReview = ReturnType<typeof createCharacterReview>

/** The looks that a creator was asked about, and what they have said. */
export function createCharacterReview({ core, flow, isOpen, createApi }: ReviewParts) {
  const review = shallowReactive<CharacterReview>({ ...NOTHING })
  const acting: BusyFlag = core.createBusyFlag()
  let api: PromoCharacterReviewApi | null = null
  let catalogRead: { isCurrent(): boolean; done: Promise<void> } | undefined

  function noteState(): void {
    // Without an api, `api?.pending()` is undefined and so not null; the second test keeps that
    // from counting as pending.
    review.isPending = api?.pending() !== null && api !== null
    review.isRetryReady = api?.retryReady() ?? false
  }

  // The check turns false when the production, the api or `isOpen` has changed since. Take it
  // before waiting, and ask it after.
  function capture(): () => boolean {
    const [known, isSameVisit] = [api, core.capture('productionId')]
    return () => isSameVisit() && api === known && isOpen()
  }

  function take(items: readonly PromoCharacterRequest[]): void {
    review.items = items
    review.isReady = true
    review.error = ''
  }

  async function readCatalog(known: PromoCharacterReviewApi, isCurrent: () => boolean): Promise<void> {
    try {
      const items = await known.list()
      if (isCurrent()) take(items)
    } catch {
      // A list that is already shown stays without an error when a later read fails.
      if (isCurrent() && !review.isReady) review.error = '人物候选暂未读取，可刷新重试'
    }
  }

  async function refresh(): Promise<void> {
    if (!api || acting.isOn() || !isOpen()) return
    // Callers share a read that is still current. One that is out of date is replaced, and its
    // result is ignored.
    if (catalogRead?.isCurrent()) return catalogRead.done
    const isCurrent = capture()
    const read = { isCurrent, done: readCatalog(api, isCurrent) }
    catalogRead = read
    await read.done
    // A newer read may have taken the place by now and must not be cleared.
    if (catalogRead === read) catalogRead = undefined
  }

  /** Gives false when the server has refused it, or nobody knows whether it has arrived. */
  async function act(step: (known: PromoCharacterReviewApi) => Promise<unknown>, failure: string): Promise<boolean> {
    const known = api
    if (!known || acting.isOn()) return false
    const isCurrent = capture()
    const end = acting.begin()
    const hasWorked = await succeeds(step(known))
    // Refused is more than failed: the api still holds the step and has marked it as rejected. Any
    // other failure leaves the outcome unknown.
    const isRefused = !hasWorked && known.pending()?.rejected === true
    // A look tells that nothing of it was done. Then the creator may say something else.
    const isKnown = hasWorked || (isRefused && (await succeeds(known.recover())))
    // The flag has to be off before `refresh` below, which returns at once while a step is on. It
    // also has to go off for a run that is out of date.
    end()
    if (!isCurrent()) return false
    noteState()
    const hasSettled = isKnown && known.pending() === null
    review.error = hasSettled ? '' : failure
    if (!hasSettled) return false
    void refresh()
    if (isRefused) showToast({ text: '修改意见未被受理，请修改后重试' })
    // A refusal that was cleared up has settled, yet gives false, so that the caller doesn't take
    // the feedback for accepted.
    return !isRefused
  }

  return {
    review: review as Readonly<CharacterReview>,
    isActing: acting.isOn,
    isReadingCatalog: (): boolean => catalogRead?.isCurrent() ?? false,
    refresh,
    /** For another production, or none. */
    bind(productionId: string): void {
      api?.dispose()
      api = null
      acting.drop()
      Object.assign(review, NOTHING)
      if (!productionId || !flow.ownerId) return
      api = createApi(productionId, flow.ownerId)
      try {
        api.restore()
        noteState()
      } catch {
        // The api stays bound although its kept record couldn't be restored.
        review.error = '原人物操作记录不可用，请重新进入'
      }
    },
    observe(requests: readonly PromoCharacterRequest[]): void {
      if (!isOpen()) return
      api?.check()
      take(requests)
    },
    async image({ request_ref: ref, current }: PromoCharacterRequest, role: string): Promise<string> {
      if (!api || !current) throw new Error('人物候选不可用')
      const isCurrent = capture()
      const address = await api.image(ref, current, role)
      // The picture was loaded for a request that may no longer be the one on the screen.
      if (!isCurrent()) throw new Error('人物确认内容已变化')
      return address
    },
    feedback({ request_ref: ref, current }: PromoCharacterRequest, text: string): Promise<boolean> {
      // A step that is still pending has to be settled through `recover` before new feedback is
      // sent.
      if (!current || review.isPending) return Promise.resolve(false)
      return act((known) => known.act(ref, current, 'feedback', text), '修改意见正在同步，进度已保留')
    },
    recover: (): Promise<boolean> =>
      act((known) => (known.retryReady() ? known.retry() : known.recover()), '人物修改正在同步，进度已保留'),
  }
}
