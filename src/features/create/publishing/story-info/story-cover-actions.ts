/*
 * Gets a story a new cover candidate, either uploaded or drawn by a model. Both ways first check
 * that the page may act and is up to date, then settle an earlier generation, and end in
 * propose(), which sets the candidate but not the cover. Two kinds of check run through the code:
 * core.capture() ends with the visit and guards messages and choices, while core.captureStory()
 * outlasts a short absence and guards results. hold() locks the page during the work.
 */
import { getAccountState } from '@/features/account/account-state'
import { tellFailure } from '@/features/account/tell-failure'
import { imageErrorMessage } from '@/features/images/image-purposes'
import type { useImagePicker } from '@/features/images/use-image-picker'
import { settleWithin } from '@/lib/settle-within'
import { titleInMarks } from '@/lib/work-title'
import { showToast } from '@/platform/messages'
import { fetchModelQuote, modelBillingHeaders, type ModelQuote } from '../../billing/model-quote'
import type { StoryInboxResult } from '../../stories/inbox/inbox-failure'
import type { CoverCandidate } from '../../stories/inbox/story-inbox-records'
import { newStoryRequestKey } from '../../stories/inbox/story-inbox-api'
import type { StoryInboxStore } from '../../stories/inbox/story-inbox-store'
import { fetchGenerationSource } from '../../stories/novel/novel-client'
import type { GenerationSource } from '../../stories/novel/novel-records'
import { createCoverDrawing } from '../covers/cover-drawing'
import type { CoverGenerationFailure } from '../covers/cover-failures'
import type { CoverPendingScope } from '../covers/cover-pending'
import { settlePendingCover } from '../covers/cover-recovery'
import { noteCoverUpload } from '../covers/uploads-under-way'
import { createCoverLock } from './cover-lock'
import type { StoryInfoCore } from './story-info-core'
import type { StoryInfoReading } from './story-info-reading'
import type { StorySaving } from './story-info-saving'
import type { usePointsConfirmation } from '../covers/use-points-confirmation'

interface CoverParts {
  reading: StoryInfoReading
  saving: StorySaving
  store: Pick<StoryInboxStore, 'uploadCandidate' | 'generateCandidate'>
  picker: Pick<ReturnType<typeof useImagePicker>, 'chooseUploadImage'>
  points: Pick<ReturnType<typeof usePointsConfirmation>, 'ask'>
}

interface DrawnCover {
  result: StoryInboxResult<CoverCandidate>
  failure?: CoverGenerationFailure
}

/** A connection can be dead without saying so. From then on the page can be used while the cover is waited for. */
const PATIENCE_MS = 30_000
const NOT_BEGUN = '未开始生成封面，请检查网络和浏览器存储设置后重试'

/**
 * An empty text means that there is no problem. tellFailure() and the message on the page both
 * draw on this.
 */
function uploadProblemOf(result: StoryInboxResult<CoverCandidate>): string {
  if (result.ok) return ''
  if (result.kind === 'conflict') return '作品资料已更新，你的修改已保留，请再试一次'
  return imageErrorMessage('novel-cover', result.code ?? '', '封面上传未完成，请检查网络后重试')
}

/** Proposes another cover: the story gets it when it is saved. */
export function createStoryCoverActions(core: StoryInfoCore, { reading, saving, store, picker, points }: CoverParts) {
  const { state, route } = core
  const lock = createCoverLock(core)
  const { hold } = lock

  const scope = (): CoverPendingScope => ({
    accountId: getAccountState().getAccountId() ?? '',
    realm: 'novel',
    assetId: route.assetId,
  })

  // Raising core.writes marks any read that began earlier as outdated. The usual values fill in
  // what the server leaves out, such as the local file path after an upload. The revision never
  // goes down: at 8, a candidate from 7 leaves 8.
  function propose(candidate: CoverCandidate, usual: { url: string | null; source: string }): void {
    const { candidateMediaId, coverUrl, coverSource, metadataRevision } = candidate
    core.writes += 1
    state.candidate = { mediaId: candidateMediaId, url: coverUrl ?? usual.url, source: coverSource ?? usual.source }
    // The story may have been saved while the cover was drawn.
    state.revision = Math.max(state.revision, metadataRevision)
  }

  const drawing = createCoverDrawing({
    scope,
    title: core.title,
    isShown: core.isShown,
    capture: core.capture,
    notify: core.notify,
    unreadableText: '暂时无法查看生成结果，请检查网络后再查看',
    read: reading.catchUp,
    isAwaited: () => state.isCoverAwaited,
    setAwaited: (isAwaited) => void (state.isCoverAwaited = isAwaited),
  })

  /** An earlier generation whose answer was lost is looked for first. Gives whether the action may go on. */
  async function settle(action?: string): Promise<boolean> {
    // Only the upload passes an action; without one, the search is made on behalf of a new
    // drawing. A visit that ended meanwhile gives false, so the caller stops without a word.
    const isCurrent = core.capture()
    const { mayGoOn, recovery } = await hold(isCurrent, () =>
      settlePendingCover(scope(), { forCover: !action, isCurrent }),
    )
    if (!isCurrent()) return false
    if (recovery.state === 'succeeded') await drawing.show(action)
    else if (!mayGoOn && !recovery.cancelled) core.notify(recovery.message)
    return mayGoOn
  }

  async function upload(filePath: string): Promise<void> {
    // The first check decides whether the result is taken, the second only whether the success is
    // announced.
    const [isSameStory, isSameVisit] = [core.captureStory(), core.capture()]
    const { assetId } = route
    const idempotencyKey = newStoryRequestKey('story-cover-upload')
    const order = { assetId, filePath, expectedRevision: state.revision, idempotencyKey }
    // Noted under the story's id, so that a page opened later can find this upload and wait for
    // it.
    const uploading = noteCoverUpload(assetId, store.uploadCandidate(order))
    void tellFailure(titleInMarks(core.title()), uploading.then(uploadProblemOf), core.isShown)
    const result = await hold(isSameStory, () => uploading)
    if (!isSameStory()) return
    if (result.ok) {
      propose(result.data, { url: filePath, source: 'upload' })
      if (isSameVisit()) showToast({ text: '候选封面已准备' })
      return
    }
    // Catching up comes before the message, so that the next try can start from the newer
    // revision.
    if (result.kind === 'conflict') await reading.catchUp()
    if (isSameStory()) core.notify(uploadProblemOf(result))
  }

  /** What the generation will be paid and made for. Nothing when it can't or shouldn't begin. */
  async function agree(isCurrent: () => boolean) {
    // The order matters: the price is known before the creator is asked, and a refusal ends things
    // before anything is saved. The source is fetched after the save, so that its revision can
    // match the page's. The visit is checked after each wait, because nothing should begin for a
    // creator who has left.
    const quote = await fetchModelQuote('ai.cover.generate', 'story.cover')
    if (!isCurrent()) return undefined
    if (!quote?.executable) return void core.notify('当前无法生成封面，请稍后重试或上传图片')
    const isAgreed = await points.ask(quote.reservedPoints)
    if (!isAgreed || !isCurrent() || !(await saving.ensureSaved()) || !isCurrent()) return undefined
    const source = await fetchGenerationSource(route.assetId).catch(() => null)
    if (!isCurrent()) return undefined
    if (!source) return void core.notify(NOT_BEGUN)
    // If the source stands at 9 and the page at 8, the story was changed elsewhere, so the page
    // catches up and the creator has to start again.
    if (source.metadataRevision === state.revision) return { quote, source }
    await reading.catchUp()
    return void (isCurrent() && core.notify('故事资料已更新，你的修改已保留，请再试一次'))
  }

  async function generate(quote: ModelQuote, { sourceVersion }: GenerationSource): Promise<void> {
    const [isSameStory, isSameVisit] = [core.captureStory(), core.capture()]
    // Taken before anything is awaited, so the request, its note and the baselines describe the
    // same moment.
    const { revision, candidate, cover } = state
    const idempotencyKey = newStoryRequestKey('story-cover-generate')
    // The request has a key of its own, so the one among the billing headers is left out.
    const { 'Idempotency-Key': _unused, ...billingHeaders } = modelBillingHeaders(quote)
    const baselines = { baselineCandidateId: candidate.mediaId ?? '', baselineMediaId: cover.mediaId ?? '' }
    const drawn = drawing.request(idempotencyKey, baselines, async (note) => {
      // The note is made before the request goes out, with what it was based on.
      note({ kind: 'story', revision, sourceVersion, billingHeaders })
      return store.generateCandidate({
        assetId: route.assetId,
        expectedRevision: revision,
        idempotencyKey,
        billingHeaders: { ...billingHeaders, 'X-Story-Source-Version': sourceVersion },
      })
    })
    // Handles success and failure by itself, so an answer that arrives after the patience has run
    // out still reaches takeDrawn().
    const taken = drawn.then(
      (answer) => (isSameStory() ? takeDrawn(answer, isSameVisit) : undefined),
      () => core.notify(NOT_BEGUN),
    )
    const inTime = () => settleWithin(taken, PATIENCE_MS, () => new Error('The cover takes its time'))
    // When the 30 seconds are over, the lock is released but the request isn't stopped. The
    // creator is told so only if still on the same visit.
    await hold(isSameStory, inTime).catch(() => {
      if (!isSameVisit()) return
      core.notify('原请求仍在处理中，请稍后查看')
      void drawing.findEarlier()
    })
  }

  /** It was paid for, so it is shown also when its creator was away for a moment. */
  async function takeDrawn({ result, failure }: DrawnCover, isSameVisit: () => boolean): Promise<void> {
    // Captured afresh because catching up takes time, and the story may be another one by the time
    // the message is due.
    const isSameStory = core.captureStory()
    if (result.ok) {
      propose(result.data, { url: null, source: 'ai' })
      if (isSameVisit()) showToast({ text: '封面候选已准备' })
    } else if (failure?.outcomeUnknown) void drawing.follow(failure.message)
    else {
      if (result.kind === 'conflict') await reading.catchUp()
      if (isSameStory()) core.notify(failure?.message ?? result.message)
    }
  }

  return {
    async uploadCover(): Promise<void> {
      // canAct() is asked again because the steps between take time. settle() has released its
      // lock by then; otherwise the busy cover would make the answer false.
      if (!core.canAct() || !(await reading.isUpToDate()) || !(await settle('上传封面')) || !core.canAct()) return
      const isCurrent = core.capture()
      picker.chooseUploadImage({
        purpose: 'novel-cover',
        // The picker may answer after the visit has ended, and then the image is ignored.
        // Cancelling it isn't reported as a failure.
        success: (path) => void (isCurrent() && upload(path)),
        fail: ({ errMsg }) =>
          void (isCurrent() && !/cancel/i.test(errMsg) && core.notify('无法打开相册或相机，请稍后重试')),
      })
    },
    async drawCover(): Promise<void> {
      if (!core.canAct() || !(await reading.isUpToDate()) || !(await settle()) || !core.canAct()) return
      const isCurrent = core.capture()
      // This lock lapses with the visit. generate() takes a second one inside it that lasts as
      // long as the story is the same, so a paid drawing keeps the page locked after a short
      // absence, within the time limit.
      await hold(isCurrent, async () => {
        const agreed = await agree(isCurrent)
        if (agreed) await generate(agreed.quote, agreed.source)
      })
    },
    settle,
    /** Of a page that was closed. If it fails, its creator hears of it from there. */
    async awaitUpload(upload: Promise<unknown>): Promise<void> {
      const isSameStory = core.captureStory()
      await hold(isSameStory, async () => {
        await upload
        // The finished upload isn't proposed here; the page reads the story again instead.
        if (isSameStory()) await reading.catchUp()
      })
    },
    findEarlierCover: drawing.findEarlier,
    /** The visit has ended. What is uploaded or drawn goes on. */
    stopWaiting(): void {
      // Locks aren't recounted by themselves when a visit ends. Call this after the core has been
      // told of the end, or the locks tied to the visit still count as wanted.
      lock.update()
      state.isCoverAwaited = false
    },
  }
}
