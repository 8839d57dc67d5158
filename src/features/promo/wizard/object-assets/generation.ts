/*
 * Turns a description, with or without a candidate or photo to draw after, into a picture order
 * for the asset on the screen and has it followed to its results. `generate` picks the route: it
 * resumes the run its form already has, sends a remark about a candidate, or goes through
 * `create`, which takes up earlier work or builds an order for `send`. The drawing routes meet in
 * `runs.follow`. They share `assets.run`, tied to a form by the identity of its `draft` object,
 * and `assets.error`, which holds the reason for a refusal or failure.
 */
import { computed, shallowRef } from 'vue'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { generationTiles } from '../../workbench/tiles/build-tiles'
import { activeGeneration } from '../../workbench/tiles/generations'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { OrderedDrawing } from '../../workbench/controller/inputs'
import { digestJson } from '../../workbench/run-states'
import { PromoWorkbenchError, toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { AssetsCore, AssetsOf } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { CandidateTiles } from './candidate-tiles'
import { createFeedback } from './feedback'
import { isAwaited, type FollowMode } from './follow-generation'
import { createGeneratedCandidates, mustBeSeen } from './generated-candidates'
import {
  buildGenerationOrder,
  readEarlierWork,
  uploadGenerationPhoto,
  type PromoGenerationPhoto,
} from './generation-order'
import type { PromoGenerationInput, PromoGenerationRun } from './generation-run'
import { createGenerationRuns, type GenerationScene } from './generation-runs'
import type { AssetPreview } from './preview'

export interface PromoGenerationWish {
  /** The candidate that somebody looks at. */
  tile?: PromoAssetTile | null
  photo?: PromoGenerationPhoto
  /** What is drawn needs it; a remark about the story's own candidate doesn't. */
  input?: PromoGenerationInput
}

interface GenerationParts {
  tiles: CandidateTiles
  preview: AssetPreview
  /** A choice is being made for the asset without its creator. */
  hasCardState(): boolean
}

export type ObjectGeneration = ReturnType<typeof createObjectGeneration>

/** Has pictures drawn for the asset on the screen. */
export function createObjectGeneration(
  options: PromoAssetWorkbenchOptions,
  core: AssetsCore,
  { tiles, preview, hasCardState }: GenerationParts,
) {
  const assets: AssetsOf<'error'> = core.assets
  const hasChoice = (): boolean => tiles.chosenTile() !== null || hasCardState()
  const candidates = createGeneratedCandidates(options, tiles, hasChoice)
  const runs = createGenerationRuns(options, core, candidates)
  const sendFeedback = createFeedback(options, core, tiles, preview)

  const active = computed((): PromoOperation | null => {
    const requirement = options.requirement()
    return requirement && activeGeneration(options.workspace()?.operations ?? [], requirement.id)
  })

  /** Nothing was ever chosen for the asset, so the first picture can be taken as it comes. */
  const useOnCreate = computed((): boolean => {
    const requirement = options.requirement()
    if (!requirement?.native || !requirement.separate || mustBeSeen(requirement)) return false
    if (!tiles.canUseByItself() || !tiles.canSave() || hasChoice() || active.value) return false
    // An asset without a coverage entry has no state to match, so it doesn't qualify. Neither does
    // one whose binding revision has moved on from 0, even if its state is open again.
    const item = tiles.coverage.value.get(requirement.id)
    const isOpen = ['missing_candidate', 'awaiting_selection', 'awaiting_confirmation'].includes(item?.state ?? '')
    return isOpen && item?.binding_revision === 0
  })

  /** An order is on its way: it counts also when its form is closed by now. */
  const isOrdering = shallowRef(false)

  async function send(
    scene: GenerationScene,
    { wish, failed }: { wish: string; failed?: OrderedDrawing },
    order: object,
    tile: PromoAssetTile | null,
  ) {
    const { workbench, input } = scene
    const key = workbench.key()
    // Written down before the request goes out: if the answer is lost or the page restarts, the
    // key still leads to the operation, and the digest tells whether a later wish is the same one.
    workbench.rememberDrawing(scene.requirement.id, { operationKey: key, wish }, failed)
    const run = runs.begin(scene, key, tile, 'submitting')
    const isSame = () => options.controller() === workbench
    let answer: PromoOperation | null = null
    isOrdering.value = true
    try {
      answer = await workbench.generate({ operation_key: key, ...order })
    } catch (failure) {
      // A failure other than a refusal, for a key that is still awaited, isn't thrown. `answer`
      // stays null and `runs.follow` looks the operation up by its key, because ordering again
      // could draw the picture twice.
      const isLost = toPromoWorkbenchError(failure).kind !== 'forbidden' && isAwaited(workbench, key)
      // A run that has since been replaced, or that belongs to another workbench, is left alone.
      if (!isLost && isSame() && assets.run === run) runs.set(null)
      // Whether it has begun must be found out.
      if (!isLost) throw failure
    } finally {
      isOrdering.value = false
    }
    // Somebody whose form is still open sees a picture that awaits confirmation there, so that
    // case isn't published.
    const isSeen = answer?.state === 'awaiting_confirmation' && input.current()
    if (answer?.use_on_success && isSame() && options.active() && !isSeen) options.publishGeneration(answer, false)
    return runs.follow(scene, run, answer)
  }

  async function create(
    scene: GenerationScene,
    text: string,
    tile: PromoAssetTile | null,
    photo: PromoGenerationPhoto | undefined,
    givenUp: AbortSignal,
  ) {
    const { workbench, requirement, input } = scene
    const isWanted = () => scene.isCurrent() && input.current()
    const { task, active, halted } = await readEarlierWork({ workbench, requirement, tile }, options.workspace())
    // Reading took time. If the form was closed or the page moved on meanwhile, nothing may be
    // ordered.
    if (!isWanted()) return false
    // Without a candidate, active work is followed whatever its text. With one, the descriptions
    // must match: asking for '绿伞' while '红伞' is being drawn ends in the error below.
    const isOther = tile !== null && active?.description !== text
    if (active && (input.useOnSuccess || isOther)) throw new PromoWorkbenchError('该项已有生成任务，请先查看生成进度')
    // Text, candidate, redraw and photo together make up the wish. The same text with a photo
    // added gives another digest, so it counts as a new drawing.
    const wish = digestJson([text, tile?.key, input.redraw === true, photo?.sha256])
    const { drawing, failedDrawing } = workbench.inputDraft(requirement.id)
    // The remembered drawing that belongs to the halted operation. `send` passes it on to
    // `rememberDrawing`, so that a new order doesn't wipe out the memory of the failed one.
    const failed = [drawing, failedDrawing].find((one) => one && one.operationKey === halted?.operation_key)
    // The same again is the drawing that has failed, which was paid for.
    const earlier = active ?? (failed?.wish === wish ? halted : null)
    // No order is sent on this path: the run starts at 'checking' under the earlier operation's
    // key.
    if (earlier) return runs.follow(scene, runs.begin(scene, earlier.operation_key, tile, 'checking'), null, 'replay')
    const order = buildGenerationOrder({
      workbench,
      requirement,
      tile,
      description: text,
      task,
      isRedraw: input.redraw === true,
      isUsed: input.useOnSuccess === true,
    })
    const upload = photo && (await uploadGenerationPhoto(workbench, requirement.id, photo, givenUp))
    // Checked once more because the upload also took time. A form closed during it leaves an
    // uploaded photo but no order.
    return isWanted() && send(scene, { wish, failed }, { ...order, ...(upload && { source_upload: upload }) }, tile)
  }

  function refusal(
    { native }: PromoStageRequirement,
    tile: PromoAssetTile | null,
    input: PromoGenerationInput,
  ): string {
    if (native?.kind === 'character_identity') return '人物资料由后台准备，请刷新后选择年龄阶段图片'
    // An order whose picture is to be used by itself is for an asset without a choice. The
    // condition is read again here, since it may have changed after the form was opened.
    return input.useOnSuccess && (tile || !useOnCreate.value) ? '该项资产已变化，请重新核对后创建' : ''
  }

  // False when the text couldn't be kept; `generate` then stops before ordering.
  function remember(workbench: PromoAssetWorkbenchApi, requirementId: string, text: string): boolean {
    try {
      workbench.rememberInput(requirementId, text)
      return true
    } catch (failure) {
      core.report(failure)
      return false
    }
  }

  /** The reason stays where somebody can go on from it. */
  function explain(failure: unknown, isShown: boolean, isSaid = isShown): void {
    // With the form closed, `isShown` is false and the failure is reported without filling
    // `assets.error`.
    core.reportQuietly(failure, isSaid)
    const { kind, message } = toPromoWorkbenchError(failure)
    if (isShown && kind !== 'forbidden') assets.error = message
  }

  // While the order is being sent it stays wanted even if the form closes, so its answer isn't
  // dropped halfway.
  const isWantedFor = (input: PromoGenerationInput) => (): boolean => isOrdering.value || input.current()

  async function resume(input: PromoGenerationInput, mode: FollowMode = 'replay'): Promise<boolean> {
    const [workbench, requirement, { run }] = [options.controller(), options.requirement(), assets]
    // Compared by identity: another form with equal contents has another `draft` and can't resume
    // this run.
    if (!workbench || !requirement || run?.draft !== input.draft) return false
    if (run.targetId !== requirement.id || run.phase !== 'retry') return false
    const isFollowed = await core.runBusy(
      (isCurrent) => runs.follow({ workbench, requirement, input, isCurrent }, run, null, mode),
      {
        isWanted: isWantedFor(input),
        // Other follow modes still put the reason in `assets.error`, but pass on that it needn't
        // be said.
        onFailure: (failure) => explain(failure, input.current(), mode === 'replay' && input.current()),
      },
    )
    return isFollowed === true
  }

  return {
    active,
    useOnCreate,
    prepareCandidates: candidates.prepare,
    resume,
    setRun: runs.set,

    /** True once the results are among the candidates, or the server has taken what was said about one. */
    async generate(description: string, { tile = null, photo, input }: PromoGenerationWish): Promise<boolean> {
      // A second submit of the same form doesn't order again. While its run is, say, 'generating',
      // `resume` returns false, because it goes on from 'retry' alone.
      if (input && assets.run?.draft === input.draft) return resume(input)
      const text = description.trim()
      const [workbench, requirement] = [options.controller(), options.requirement()]
      if (!text || core.isHeldUp() || workbench?.pending()) return false
      // Remarks come before the checks for `native` and `input`, as they need neither of them.
      if (tile?.character || tile?.review) return sendFeedback(tile, text)
      if (!workbench || !requirement?.native) {
        core.say('功能升级中')
        return false
      }
      // The text is kept before anything can be refused, so it outlasts a refusal.
      if (!input || !remember(workbench, requirement.id, text)) return false
      const refused = refusal(requirement, tile, input)
      if (refused) {
        assets.error = refused
        return false
      }
      const isDone = await core.runBusy(
        (isCurrent, givenUp) => create({ workbench, requirement, input, isCurrent }, text, tile, photo, givenUp),
        { isWanted: isWantedFor(input), onFailure: (failure) => explain(failure, input.current()) },
      )
      return isDone === true
    },
    phase: (draft: object): PromoGenerationRun['phase'] | 'idle' =>
      assets.run?.draft === draft ? assets.run.phase : 'idle',
    dismiss(draft: object): void {
      if (assets.run?.draft === draft) runs.set(null)
      // Cleared even when the run belongs to another form, whose run itself stays.
      assets.error = ''
    },
    async openActive(): Promise<void> {
      const requirement = options.requirement()
      const [tile] = requirement && active.value ? generationTiles([active.value], requirement) : []
      if (tile) await preview.open(tile)
    },
  }
}
