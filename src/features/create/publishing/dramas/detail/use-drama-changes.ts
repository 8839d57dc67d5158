/*
 * Publishes a drama, takes it down or brings it back, and then checks on the server what became of
 * it. Each change takes the same steps: see that nothing is under way, save a note, send, clear
 * the note after a definite refusal, reload and tell the outcome. Two locks work together:
 * isPublishing covers the running change, while the note behind owned.isPending outlives the page.
 * The visit decides what may still be shown on the page, the session whether the person may be
 * told at all.
 */
import { readonly, ref } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import type { PageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { readUntil } from '@/lib/read-until'
import { titleInMarks } from '@/lib/work-title'
import { showModal, showToast } from '@/platform/messages'
import { onHide } from '@/platform/page-host'
import type { DramaResult } from '../drama-failures'
import { delistDramaRelease, restoreDramaRelease, type PublishedDrama } from '../drama-service'
import { dramaPublishStatus } from '../drama-publish-status'
import type { DramaWorkDetail } from '../../../works/work-lists'
import {
  clearPendingDramaOperation,
  hasPendingDramaOperation,
  savePendingDramaOperation,
  showsPublication,
} from '../pending-drama-operation'
import { publishDrama } from '../publish-drama'
import type { OwnedDrama } from './use-owned-drama'

const TO_BE_CONFIRMED = '操作结果待确认，请刷新详情核对'

/**
 * releaseOf is asked before sending, while the release is still where it was; hasHappened judges
 * the drama that is read afterwards. A restore of r1 has happened once r1 is online, not when
 * another release is.
 */
const RELEASE_CHANGES = {
  restore: {
    question: {
      title: '重新发布视频',
      content: '将按已审核的资料和原发布范围重新发布，是否继续？',
      confirmText: '重新发布',
    },
    done: '已重新发布',
    send: restoreDramaRelease,
    releaseOf: ({ publication }: PublishedDrama) => publication.currentApproved?.releaseId,
    hasHappened: ({ publication }: PublishedDrama, releaseId?: string) => publication.online?.releaseId === releaseId,
  },
  delist: {
    question: {
      title: '下架视频',
      content: '下架后其他用户将无法查看。之后需要审核并确认重新发布。',
      confirmText: '确认下架',
    },
    done: '已下架',
    send: delistDramaRelease,
    releaseOf: ({ publication }: PublishedDrama) => publication.online?.releaseId,
    hasHappened: ({ publication }: PublishedDrama) => publication.workStatus === 'delisted',
  },
} as const

/** Publishing, taking down and bringing back. Each is noted before it is sent, since its answer may be lost. */
export function useDramaChanges(owned: OwnedDrama, visit: PageVisit) {
  const isPublishing = ref(false)
  // A change that was begun goes on. On return, its note locks the drama until its outcome is known.
  onHide(() => void (isPublishing.value = false))

  const isReady = (): boolean => !isPublishing.value && !owned.isPending.value

  /** `work` gives what went wrong, if anything did. */
  async function alone(
    title: string,
    work: (isCurrent: () => boolean, isSamePerson: () => boolean) => Promise<string | undefined>,
  ): Promise<void> {
    // Taken before the first wait, so that the check refers to the visit in which the change was
    // begun.
    const isCurrent = visit.capture()
    isPublishing.value = true
    try {
      await tellFailure(titleInMarks(title), work(isCurrent, captureSessionCurrency()))
    } finally {
      // After the page was hidden the flag has been reset already and may belong to a newer
      // change.
      if (isCurrent()) isPublishing.value = false
    }
  }

  /** Shows what became of a change. When its answer was lost, the server may still be at work. */
  const look = (result: DramaResult<unknown>, isDone: (drama: DramaWorkDetail) => boolean): Promise<void> =>
    readUntil(owned.load, () => {
      // A certain answer ends the reading at once; a lost one goes on until the change shows or
      // there is no drama.
      const isLost = !result.ok && result.outcomeUnknown
      return !isLost || !owned.drama.value || isDone(owned.drama.value)
    })

  /** At an instant, or at once when there is none. */
  async function publish(publishAt: string | null): Promise<void> {
    const drama = owned.drama.value
    const scope = owned.pendingScope()
    if (!drama || !scope || !isReady() || !dramaPublishStatus(drama).canPublish) return
    // An earlier change is still open, so the drama is read again and nothing is sent.
    if (hasPendingDramaOperation(scope)) return owned.load()
    await alone(drama.title, async (isCurrent, isSamePerson) => {
      // Without a note a lost answer would leave nothing to lock the drama by, so no note means no
      // request.
      if (!savePendingDramaOperation(scope, 'publish', { savedAtMs: Date.now() })) {
        return '暂不能确认发布状态，请稍后重试'
      }
      const result = await publishDrama(drama.assetId, publishAt)
      // Done before the session check, as the scope was taken from the person who began. An
      // unknown outcome keeps its note.
      if (!result.ok && !result.outcomeUnknown) clearPendingDramaOperation(scope)
      if (!isSamePerson()) return undefined
      owned.lookForPending()
      const done = publishAt ? '已设置定时发布' : '已正式发布'
      if (result.ok && isCurrent()) showToast({ text: done })
      // Also after a refusal: the drama may have changed long ago.
      await look(result, showsPublication)
      if (result.ok) return undefined
      const now = owned.drama.value
      // The page shows that its outcome is open.
      if (result.outcomeUnknown) return isCurrent() || (now && showsPublication(now)) ? undefined : TO_BE_CONFIRMED
      // Unless another phone has planned for tomorrow what was to be published now.
      const isWhatWasWanted = now?.releaseMode === 'scheduled' && isOnline(now) === (publishAt === null)
      // A conflict can mean that the wish is already fulfilled: with publishAt null and the drama
      // now online, true === true, and it is told as a success. If the drama isn't online, the
      // refusal's message stands.
      if (result.kind !== 'conflict' || !isWhatWasWanted) return result.message
      return void showScopedToast(done, isCurrent)
    })
  }

  async function changeRelease(operation: keyof typeof RELEASE_CHANGES): Promise<void> {
    const drama = owned.drama.value
    if (!hasPublication(drama) || owned.isLoading.value || !isReady()) return
    const { canRestore, canDelist } = drama.publication.capabilities
    if (!(operation === 'restore' ? canRestore : canDelist)) return
    const { question, done, send, releaseOf, hasHappened } = RELEASE_CHANGES[operation]
    await alone(drama.title, async (isCurrent, isSamePerson) => {
      const answer = await showModal(question)
      const scope = owned.pendingScope()
      const isSame = owned.drama.value?.assetId === drama.assetId
      // The question may stay open for long, so visit, drama and scope are checked anew before
      // anything is noted or sent.
      if (answer !== 'confirmed' || !isCurrent() || !isSame || !scope) return undefined
      if (hasPendingDramaOperation(scope)) return void owned.lookForPending()
      const releaseId = releaseOf(drama)
      const fields = { publicationRevision: drama.publication.revision, releaseId }
      if (!savePendingDramaOperation(scope, operation, fields)) {
        return '暂时无法保存操作状态，请稍后重试'
      }
      owned.lookForPending()
      const result = await send(drama)
      if (!result.ok && !result.outcomeUnknown) clearPendingDramaOperation(scope)
      if (!isSamePerson()) return undefined
      const shows = (now: DramaWorkDetail): boolean => hasPublication(now) && hasHappened(now, releaseId)
      await look(result, shows)
      const now = owned.drama.value
      // What the server shows outweighs the answer: a delisted drama counts as done although the
      // reply was lost.
      if (now !== null && shows(now)) return void showScopedToast(done, isCurrent)
      if (!result.ok) return result.message
      // Accepted, but not visible yet; an owner who has left the page isn't told.
      return isCurrent() ? TO_BE_CONFIRMED : undefined
    })
  }

  return {
    isPublishing: readonly(isPublishing),
    publish,
    restore: () => changeRelease('restore'),
    delist: () => changeRelease('delist'),
    // Resets the flag alone; a request already sent runs on and its note stays.
    stop: () => void (isPublishing.value = false),
  }
}

const isOnline = ({ publication, publishedReleaseId }: DramaWorkDetail): boolean =>
  Boolean(publication?.online ?? publishedReleaseId)

const hasPublication = (drama: object | null): drama is PublishedDrama =>
  drama !== null && 'publication' in drama && drama.publication !== undefined
