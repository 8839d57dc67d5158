/*
 * Opens a view from an earlier visit in the preview. The view is first compared with the
 * requirement, for age and for the needs it serves, and a mismatch shows as a failed preview.
 * Otherwise its state decides the phase and message. For a ready view the images appear at once as
 * entries without a picture, which are then filled in one by one as the reads come back. A picture
 * that fails marks its own entry and doesn't stop the others.
 */
import { requirementAgeStage } from '../../workbench/requirement-rules'
import type { PromoUseView } from '../../workbench/records/asset-use'
import { imageRoleLabel } from '../../workbench/tiles/asset-names'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { emptyPreview, previewImage, type PromoCandidatePreview } from './candidate-preview'
import type { AssetsCore } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { AssetPreview } from './preview'

/**
 * So many images are read at the same time.
 */
const MOST_READS = 3

/** The view was made for a character of this age. */
function isOfSameAge(
  { purpose_version, character, subject }: PromoUseView,
  requirement: PromoStageRequirement,
): boolean {
  const { native, variant, entityRef } = requirement
  // Without an age stage there is nothing to compare, and the view passes.
  if (requirementAgeStage(native) === null) return true
  const isAgeUse = purpose_version === 'promo-character-age-use.v1' && character?.age_stage === variant
  // A view without a subject passes on its age alone. With one, both the subject and its look must
  // be those of the requirement.
  return isAgeUse && (!subject || (subject.subject_ref === entityRef && subject.look_ref === native?.look_ref))
}

function servesSameNeeds({ character }: PromoUseView, { sourceIds, id }: PromoStageRequirement): boolean {
  if (!character) return true
  const wanted = sourceIds.length > 0 ? sourceIds : [id]
  const served = new Set(character.requirement_ids)
  // Both must hold the same ids, in whatever order. For the wanted a and b, a view serving b and a
  // passes, one serving just a fails by its size, and one serving a and c fails because b is
  // missing.
  return served.size === wanted.length && wanted.every((one) => served.has(one))
}

const PHASES = {
  ready: { phase: 'ready', message: '' },
  pending: { phase: 'pending', message: '确认内容正在准备，请稍后核对原内容' },
  blocked: { phase: 'failed', message: '当前确认内容暂不可用，请重新选择候选' },
} as const

/**
 * Stands in when no preview is open to take a tile from. Its thumbnail stays empty, so the preview
 * begins without a picture.
 */
const restoredTile = (view: PromoUseView, { id }: PromoStageRequirement): PromoAssetTile => ({
  key: `view-${view.view_ref}`,
  requirementId: id,
  name: '上次未确认内容',
  origin: 'restored',
  state: 'ready',
  thumbnail: '',
  media: view.subject?.media ?? [],
  frozenView: view,
})

/** Shows what an earlier visit was about to confirm. */
export function createUseViewPreview(options: PromoAssetWorkbenchOptions, core: AssetsCore, preview: AssetPreview) {
  function describe(view: PromoUseView, opened: PromoCandidatePreview): PromoCandidatePreview {
    const failed = (message: string) => ({ ...opened, phase: 'failed', message }) as const
    if (!isOfSameAge(view, opened.requirement)) return failed('人物年龄或确认内容已变化，请刷新后重新选择')
    if (!servesSameNeeds(view, opened.requirement)) return failed('同龄人物需求已变化，请刷新后重新选择')
    // The index in the key keeps two images of the same role apart. The order is that of the
    // media, which readImages relies on to find the entry again.
    const images = view.subject?.media.map((medium, index) =>
      previewImage(`${view.view_ref}:${medium.role}:${index}`, '', { label: imageRoleLabel(medium.role) }),
    )
    return {
      ...opened,
      ...PHASES[view.state],
      view,
      definition: view.subject?.definition || opened.definition,
      images: view.state === 'ready' && images ? images : opened.images,
    }
  }

  // Replaces one image by a changed copy and keeps the others, so reads that finish in any order
  // don't undo each other.
  function changeImage(at: number, changes: { url?: string; error?: string }): void {
    const images = core.assets.preview?.images.map((image, index) => (index === at ? { ...image, ...changes } : image))
    preview.change({ images })
  }

  async function readImages(view: PromoUseView, isCurrent: () => boolean): Promise<void> {
    const unread = [...(view.subject?.media ?? []).entries()]
    async function readNext(): Promise<void> {
      // Taken out before anything is awaited, so no two readers get the same image. With five
      // images, 0, 1 and 2 start together, and 3 goes to whichever reader is done first.
      const [next] = unread.splice(0, 1)
      const workbench = options.controller()
      if (!next || !workbench || !isCurrent()) return
      const [at, medium] = next
      try {
        const url = await workbench.useViewImage(view, medium, 'preview')
        if (isCurrent()) changeImage(at, { url })
      } catch (failure) {
        // A failure that arrives after the preview has changed is dropped: it would be reported
        // for something no longer shown.
        if (!isCurrent()) return
        core.report(failure)
        changeImage(at, { error: '图片未能读取，请重新打开预览' })
      }
      // Reached after a failure too, so one bad image doesn't cost the remaining ones.
      await readNext()
    }
    await Promise.all(Array.from({ length: MOST_READS }, readNext))
  }

  return async (view: PromoUseView, requirement: PromoStageRequirement): Promise<void> => {
    // A tile that is already in the preview is kept, with its name and thumbnail.
    const tile = core.assets.preview?.tile ?? restoredTile(view, requirement)
    const images = tile.thumbnail ? [previewImage(`thumbnail-${tile.key}`, tile.thumbnail, { loaded: true })] : []
    const shown = describe(view, { ...emptyPreview(tile, requirement), images })
    preview.show(shown)
    // Captured once this preview is shown. The readers ask it before each read and again after it.
    const isCurrent = preview.capture()
    if (shown.view?.state === 'ready') await readImages(view, isCurrent)
  }
}
