import { shallowRef } from 'vue'
import * as v from 'valibot'
import { filled } from '@/lib/decode'
import { newClientRequestId } from '../../../chat/history/chat-rules'
import type { WritingProposalRef } from '../../../chat/history/proposal-ref'
import {
  fetchHandoffRetryTarget,
  fetchNativeHandoff,
  type HandoffRead,
} from '../../../chat/support/writing-contract-calls'
import { confirmedAssetRefs } from '../../../chat/writing/contract-card'
import { isNativeDirectionProject } from '../../../project/asset-reading'
import type { CreationProject } from '../../../project/creation-project'
import { pageChatApi } from '../../../test-scenarios/test-scenario-state'
import type { FollowWriting } from '../generation/followed-writing'
import { startedTaskOf } from '../generation/started-task'
import type { WritingScope } from '../writing-scope'
import type { WritingStory } from '../writing-scope'
import { prepareOffer, type WritingOffer } from './offer-calls'

const NOT_VERIFIED = '暂时无法核验这份故事契约，暂未显示契约卡；稍后可重新进入页面重试。'
const CATCHING_UP = '故事契约已准备，正在同步当前已确认内容。'
const STILL_DIFFERENT = '当前故事状态与契约版本未能核对一致；契约卡暂未展示，请重新进入页面核对。'
const DIFFERENT = '当前故事与契约版本未能核对一致；契约卡暂未展示，请重新进入页面核对。'
const CHANGED = '已确认内容有更新，正在核对新版故事契约。'
const NO_NEWER = '旧契约已过期，尚未取得新版契约；重新进入页面后可重试。'
const NO_NEWS = '旧契约已过期，暂时无法核对最新内容；重新进入页面后可重试。'

interface OfferParts {
  story: WritingStory
  /** Somebody has said yes before, and the story is being written. */
  follow: FollowWriting
  /** A story can be said yes to again. */
  onOffered(storyId: string, nativeHandoffId: string): void
}

/** One preparation, until another takes its place. */
interface Preparation {
  readonly proposal: WritingProposalRef
  readonly storyId: string
  isCurrent(): boolean
}

export type WritingOffers = ReturnType<typeof createWritingOffers>

/** Turns a proposal of the server into an offer that its teller can say yes to. The latest proposal counts. */
export function createWritingOffers(scope: WritingScope, { story, follow, onOffered }: OfferParts) {
  const proposal = shallowRef<WritingProposalRef | null>(null)
  const offer = shallowRef<WritingOffer | null>(null)
  /** What is said while there is no card. */
  const notice = shallowRef('')
  /** Grows when a preparation came to nothing because the page was busy with something else. */
  const retries = shallowRef(0)
  const outdated = new Set<string>()
  const caughtUp = new Set<string>()
  let approvalId = ''
  let preparedKey = ''
  let latest = 0

  const visitKey = (...what: unknown[]): string => JSON.stringify([scope.context(), ...what])
  const isOutdated = ({ nativeHandoffId }: WritingProposalRef): boolean => outdated.has(visitKey(nativeHandoffId))
  const say = (text: string): void => void (notice.value = text)

  function take(next: WritingProposalRef | null): void {
    proposal.value = next
    offer.value = null
    approvalId = ''
  }

  /** The page came back to it too late to use the answer. */
  function drop({ proposal: dropped }: Preparation): void {
    if (proposal.value !== dropped) return
    preparedKey = ''
    if (scope.isActive()) retries.value += 1
  }

  function giveUp({ proposal: failed }: Preparation): void {
    if (proposal.value !== failed) return
    preparedKey = ''
    say(NOT_VERIFIED)
  }

  async function prepare(next: WritingProposalRef, { isForced = false } = {}): Promise<void> {
    const { pageActive, ownerId, sessionId, storyId } = scope.context()
    const key = JSON.stringify([next.nativeHandoffId, ownerId, sessionId, storyId])
    if (!pageActive || !ownerId || !sessionId || !storyId || isOutdated(next)) return
    if (!isForced && key === preparedKey) return
    preparedKey = key
    take(next)
    const own = ++latest
    const isSameStory = scope.capture(storyId)
    const run: Preparation = { proposal: next, storyId, isCurrent: () => own === latest && isSameStory() }

    const prepared = await prepareOffer(next.nativeHandoffId)
    if (!run.isCurrent()) return drop(run)
    if (!prepared.ok) return findOut(run, prepared.isOutdated)
    if (prepared.data.storyId !== storyId) return turnToRewrite(run, prepared.data)
    if (prepared.data.status !== 'awaiting_approval') return findOut(run, false)
    await present(run, prepared.data)
  }

  /** There is nothing to say yes to. The story may be on its way, or a newer contract has taken the place of this one. */
  async function findOut(run: Preparation, isRefusedAsOutdated: boolean): Promise<void> {
    const { nativeHandoffId } = run.proposal
    const read = await fetchNativeHandoff(nativeHandoffId)
    if (!run.isCurrent()) return drop(run)
    const taskId = read.ok && startedTaskOf(read.data, run.storyId)
    if (taskId) {
      say('')
      follow({ storyId: run.storyId, nativeHandoffId, taskId, handoff: read.data })
    } else if (isRefusedAsOutdated && isNeverStarted(read, run.storyId)) await replace(run)
    else giveUp(run)
  }

  async function replace({ proposal: old, storyId }: Preparation): Promise<void> {
    outdated.add(visitKey(old.nativeHandoffId))
    preparedKey = ''
    take(null)
    say(CHANGED)
    const own = ++latest
    const isSameStory = scope.capture(storyId)
    const isCurrent = (): boolean => own === latest && isSameStory()
    const target = await fetchHandoffRetryTarget(old.nativeHandoffId)
    if (!isCurrent()) return
    const isOwn = target.ok && target.data.storyId === storyId && scope.isInTalk(target.data.sessionId)
    if (isOwn && target.data.nativeHandoffId !== old.nativeHandoffId) {
      return prepare(target.data.nativeWritingProposalRef, { isForced: true })
    }
    const isRead = await story.refresh(storyId, { isCurrent })
    if (isCurrent()) say(isRead ? NO_NEWER : NO_NEWS)
  }

  const isOwnProject = (project: CreationProject | null, storyId: string): project is CreationProject =>
    project?.storyId === storyId && project.ownerUserId === scope.ownerId() && scope.isInTalk(project.sessionId)

  /** A story that is written anew is a story of its own. */
  async function turnToRewrite(run: Preparation, next: WritingOffer): Promise<void> {
    const { storyId } = next
    const project = await pageChatApi.fetchCreationProject(storyId).catch(() => null)
    if (!run.isCurrent()) return drop(run)
    const isRewrite =
      next.status === 'awaiting_approval' &&
      isNativeDirectionProject(project) &&
      isOwnProject(project, storyId) &&
      project.version === next.projectVersion &&
      v.is(rewriteSchema(run.storyId), project.rewriteOf)
    if (!isRewrite) return giveUp(run)
    const { nativeHandoffId } = run.proposal
    preparedKey = JSON.stringify([nativeHandoffId, scope.ownerId(), scope.chatId(), storyId])
    story.turnTo({ storyId, chatId: project.sessionId })
    const own = latest
    const isSameStory = scope.capture(storyId)
    await present({ ...run, storyId, isCurrent: () => own === latest && isSameStory() }, next)
  }

  async function present({ storyId, isCurrent }: Preparation, next: WritingOffer): Promise<void> {
    offer.value = next
    approvalId = newClientRequestId()
    say('')
    onOffered(storyId, next.nativeHandoffId)
    const matches = (project: CreationProject | null): boolean =>
      isOwnProject(project, storyId) && project.version === next.projectVersion
    const shown = story.project.value
    if (matches(shown)) return
    const isBehind = shown?.storyId !== storyId || (isOwnProject(shown, storyId) && shown.version < next.projectVersion)
    const key = visitKey(next.projectVersion)
    if (!isBehind || caughtUp.has(key)) return say(DIFFERENT)
    caughtUp.add(key)
    say(CATCHING_UP)
    const isRead = await story.refresh(storyId, { isCurrent, accepts: (project) => isOwnProject(project, storyId) })
    if (!isCurrent() || offer.value !== next) return
    const isSame = isRead && matches(story.project.value) && confirmedAssetRefs(story.project.value) !== null
    say(isSame ? '' : STILL_DIFFERENT)
  }

  return {
    proposal,
    offer,
    notice,
    retries,
    say,
    prepare,
    isOutdated,
    /** The server holds this offer for outdated: finds the one that has taken its place. */
    async renew(): Promise<void> {
      if (proposal.value) await prepare(proposal.value, { isForced: true })
    },
    /** The yes to an offer keeps its id over failures, so that it counts once. */
    approvalId: (): string => (approvalId ||= newClientRequestId()),
    /** The yes was given in an earlier visit. */
    keepApprovalId: (id: string): void => void (approvalId = id),
    /** Nobody follows a story any more that was said yes to. Its proposal leads back to it once its chat is open again. */
    letGo(): void {
      if (offer.value?.status !== 'awaiting_approval') preparedKey = ''
    },
    markApproved(approved: WritingOffer): void {
      if (offer.value === approved) offer.value = { ...approved, status: 'approved' }
    },
  }
}

const rewriteSchema = (storyId: string) =>
  v.object({ storyId: v.literal(storyId), nativeHandoffId: filled, writingBasisHash: filled })

const UNSTARTED: readonly unknown[] = ['awaiting_approval', 'stale', 'expired']

function isNeverStarted(read: HandoffRead, storyId: string): boolean {
  if (!read.ok) return read.missing === true
  return read.data.storyId === storyId && !read.data.attempt && UNSTARTED.includes(read.data.status)
}
