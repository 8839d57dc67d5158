import { showToast } from '@/platform/messages'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { currentPlace, nextPlace, previousPlace, type StagePlace } from './steps'

/** What the page shows. It is changed here. */
interface Selection {
  tab: number
  itemRef: string | null
  comment: string
  furthestTab: number
  pageError: string
}

interface NavigationParts {
  selection: Selection
  /** The assets that are to be seen. */
  items(): readonly PromoStageRequirement[]
  /** What its creator had last said about an asset. */
  draft(): { item_ref: string | null; comment: string } | undefined
  /** The assets can be tapped on, and nothing holds them up. */
  isUsable(): boolean
  isNextDisabled(): boolean
  /** Tells later whether the page still shows the same visit. */
  capture(): () => boolean
  persons: {
    isReady(): boolean
    prepare(): Promise<unknown>
    /** Reads the pictures of who was chosen for a character. */
    prepareRole(entityRef: string, isCurrent: () => boolean): Promise<boolean>
  }
  objects: {
    isReady(requirementId: string): boolean
    hasEarlierDisplay(requirementId: string): boolean
    /** A picture is being confirmed by itself, which nobody has to wait for. */
    isConfirming(): boolean
    prepare(requirementId: string): Promise<unknown>
  }
  /** The production may not be seen any more. */
  noteDenied(error: unknown): void
  /** The place has changed. */
  moved(): void
  confirmAll(): void
}

interface MoveOptions {
  isCurrent?: () => boolean
  /** What becomes of the place that is left. "return": it was the way back. */
  visit?: 'record' | 'return' | 'inspect'
  waitMessage?: string
  /** An earlier display is good enough until the new one is there. */
  takesEarlier?: boolean
}

const TELL_AFTER_MS = 200

export type StageNavigation = ReturnType<typeof createStageNavigation>

/** Leads from asset to asset. Each one's pictures are there before it is shown. */
export function createStageNavigation(parts: NavigationParts) {
  const { selection, persons, objects } = parts
  let visited: StagePlace[] = []
  let taps = 0
  let isMoving = false

  /** Call it on a tap. The result tells whether what was tapped on is still what the user sees. */
  function captureTap(): () => boolean {
    const began = taps
    const isSameVisit = parts.capture()
    return () => taps === began && isSameVisit() && parts.isUsable()
  }

  const find = (itemRef: string) => parts.items().find((item) => item.itemRef === itemRef)

  function select({ tab, itemRef }: StagePlace): void {
    const draft = parts.draft()
    Object.assign(selection, { tab, itemRef, pageError: '' })
    selection.comment = draft?.item_ref === itemRef ? draft.comment : ''
    selection.furthestTab = Math.max(selection.furthestTab, tab)
  }

  function refuse(text: string, isCurrent: () => boolean): false {
    if (isCurrent()) showToast({ text })
    return false
  }

  async function preparePerson({ entityRef }: PromoStageRequirement, isCurrent: () => boolean): Promise<boolean> {
    if (!persons.isReady()) await persons.prepare()
    if (!isCurrent()) return false
    if (!persons.isReady()) return refuse('人物资产暂未准备好，请重试', isCurrent)
    return (await persons.prepareRole(entityRef, isCurrent)) || refuse('角色图片暂未准备好，请重试', isCurrent)
  }

  async function prepareObject({ id }: PromoStageRequirement, isCurrent: () => boolean, takesEarlier: boolean) {
    if (objects.isReady(id)) return true
    const preparation = objects.prepare(id)
    if ((takesEarlier && objects.hasEarlierDisplay(id)) || objects.isConfirming()) {
      preparation.catch(noteDenied)
      return true
    }
    await preparation
    return objects.isReady(id) || refuse('资产暂未准备好，请重试', isCurrent)
  }

  function noteDenied(error: unknown): boolean {
    const isDenied = toPromoWorkbenchError(error).kind === 'forbidden'
    if (isDenied) parts.noteDenied(error)
    return isDenied
  }

  /** True once the asset is shown. Otherwise nothing has changed. */
  async function move(target: StagePlace, options: MoveOptions = {}): Promise<boolean> {
    const { isCurrent = captureTap(), visit = 'record', waitMessage, takesEarlier = false } = options
    const item = find(target.itemRef)
    if (!item || !isCurrent()) return false
    const tell = waitMessage && setTimeout(() => isCurrent() && showToast({ text: waitMessage }), TELL_AFTER_MS)
    if (waitMessage) isMoving = true
    try {
      const isPrepared = await (item.kind === 'character'
        ? preparePerson(item, isCurrent)
        : prepareObject(item, isCurrent, takesEarlier))
      if (!isPrepared || !isCurrent() || !find(target.itemRef)) return false
      // Not where it was tapped on: an earlier tap may have led here meanwhile.
      const origin = currentPlace(parts.items(), selection)
      select(target)
      if (visit === 'return') visited = visited.slice(0, -1)
      else if (visit === 'record' && origin && origin.itemRef !== target.itemRef) visited = [...visited, origin]
      parts.moved()
      return true
    } catch (error) {
      return noteDenied(error) ? false : refuse('资产暂未准备好，请重试', isCurrent)
    } finally {
      if (tell) clearTimeout(tell)
      if (waitMessage) isMoving = false
    }
  }

  const wasVisited = ({ itemRef }: StagePlace): boolean => visited.some((place) => place.itemRef === itemRef)

  return {
    captureTap,
    /** Something else has come before the assets: earlier taps no longer count. */
    dropTaps: (): void => void (taps += 1),
    move,
    select,

    async next(): Promise<void> {
      if (isMoving || !parts.isUsable() || parts.isNextDisabled()) return
      const place = nextPlace(parts.items(), selection)
      if (!place) return parts.confirmAll()
      await move(place, { waitMessage: '正在加载下一项…', takesEarlier: wasVisited(place) })
    },

    async previous(): Promise<void> {
      const place = previousPlace(parts.items(), selection)
      if (!place || isMoving || !parts.isUsable()) return
      await move(place, { waitMessage: '正在加载上一项…', takesEarlier: true })
    },

    /** To the asset that was looked at before. Null when there was none. */
    returnToVisited(): Promise<boolean> | null {
      visited = visited.filter(({ itemRef }) => find(itemRef))
      const place = visited.at(-1)
      return place ? move(place, { visit: 'return', takesEarlier: true }) : null
    },

    forgetVisits(): void {
      visited = []
    },
  }
}
