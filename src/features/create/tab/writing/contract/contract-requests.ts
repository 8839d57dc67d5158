/*
 * Brings a writing contract to the offers, either from a request for the confirmed assets or from
 * a proposal in the chat. Two watchers drive it: one hands the proposal that counts now to the
 * offers, the other asks for a contract and has the outcome explained as a notice. Both share the
 * proposal accepted last and a snapshot of the ids that the chat already had, which decide whether
 * the chat or the page's own request wins. Outcomes are checked against the scope after a wait,
 * since the story may have changed meanwhile.
 */
import { computed, watch } from 'vue'
import type { WritingProposalRef } from '../../../chat/history/proposal-ref'
import { approveWritingContract, type ContractOutcome } from '../../../chat/support/writing-contract-calls'
import { confirmedAssetRefs } from '../../../chat/writing/contract-card'
import { createAssetReviewPreparer, type ContractContext } from '../../../chat/writing/proposal-preparer'
import { isNativeDirectionProject } from '../../../project/asset-reading'
import type { CreationProject } from '../../../project/creation-project'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { WritingScope } from '../writing-scope'
import type { WritingStory } from '../writing-scope'
import {
  ARRANGING,
  ASK_NEXT_VISIT,
  NOT_READ,
  prerequisiteNotice,
  READING_AGAIN,
  refusalNotice,
  REPLACED,
} from './contract-notices'
import type { WritingOffers } from './writing-offers'

interface RequestParts {
  story: WritingStory
  offers: WritingOffers
  /** Contracts belong to other pages while an interview is led by its own rules. */
  isAllowed(): boolean
  /** The page came back by itself after a lost connection, and begins nothing. */
  isOnlyReading(): boolean
}

/** Asks for a contract once the five assets are confirmed, and takes up those that the chat brings. */
export function createContractRequests(scope: WritingScope, room: ConversationRoom, parts: RequestParts) {
  const { conversation, isReady } = room
  const { story, offers, isAllowed, isOnlyReading } = parts
  /** The contract that the page has asked for, and for which confirmed assets. */
  let accepted: { key: string; proposal: WritingProposalRef } | undefined
  /** The proposals that the chat had when these assets were first seen. */
  let seen: { key: string; ids: readonly string[] } = { key: '', ids: [] }
  // Keys of the catch-ups already tried. Reading the story sets off the watcher that asks again,
  // so without this set an answer that stays "stale" would lead to reading and asking in a loop.
  const readAgain = new Set<string>()
  let latestOutcome: object | undefined

  const fromChat = computed(() =>
    conversation.messages.value.flatMap((row) => row.nativeWritingProposalRef ?? []).at(-1),
  )
  const idsInChat = (): string[] =>
    conversation.messages.value.flatMap((row) => row.nativeWritingProposalRef?.nativeHandoffId ?? [])

  // Changes with the owner, the chat, the story, the account or the confirmed assets, so a
  // proposal accepted under an old key stops counting by itself.
  const assetsKey = (): string => {
    const { ownerId, sessionId, storyId, accountGeneration } = scope.context()
    return JSON.stringify([ownerId, sessionId, storyId, accountGeneration, confirmedAssetRefs(story.project.value)])
  }
  const noteSeen = (): void => {
    // The page epoch belongs to this key, so a new epoch takes a new snapshot even for the same
    // assets. Under an unchanged key the ids stay as they were, which is what lets a later arrival
    // count as new.
    const key = JSON.stringify([assetsKey(), scope.context().pageEpoch])
    if (seen.key !== key) seen = { key, ids: idsInChat() }
  }
  /** What the chat has brought since then is newer than anything that the page has asked for. */
  function newerInChat(): WritingProposalRef | undefined {
    const latest = fromChat.value
    // An empty key means that no snapshot has been taken, and then nothing counts as newer. With
    // ["a"] noted, a latest "a" gives undefined, while a latest "b" is returned.
    return latest && seen.key && !seen.ids.includes(latest.nativeHandoffId) ? latest : undefined
  }

  function considerLatest(): void {
    if (!isReady.value || !isAllowed()) return
    const own = accepted?.key === assetsKey() ? accepted.proposal : undefined
    // A later arrival in the chat goes first, then the proposal accepted for exactly these assets,
    // then whatever the chat has last.
    const next = newerInChat() ?? own ?? fromChat.value
    if (next && (!isOnlyReading() || conversation.isForegroundWritingProposal(next))) void offers.prepare(next)
  }

  const preparer = createAssetReviewPreparer({
    request: approveWritingContract,
    isCurrent: (context, version, refs) =>
      scope.isSame(context) &&
      story.project.value?.version === version &&
      confirmedAssetRefs(story.project.value) === refs,
    async onProposal(proposal) {
      const newer = newerInChat()
      if (offers.isOutdated(proposal) || (newer && !isSameProposal(newer, proposal))) return
      // Stored before the offer is awaited, so that considerLatest finds it again when one of its
      // sources changes, such as offers.retries.
      accepted = { key: assetsKey(), proposal }
      offers.say(ARRANGING)
      await offers.prepare(proposal)
    },
  })

  /** The story has changed meanwhile. Reads it, which asks again by itself. */
  async function catchUp(context: ContractContext, key: string, isCaughtUp: () => boolean, counts: () => boolean) {
    offers.say(READING_AGAIN)
    // A key that was tried before skips the read and ends at NOT_READ. After a read that did catch
    // up nothing more is said here, because the changed project sets off a new request with its
    // own notice.
    const isFirst = !readAgain.has(key)
    readAgain.add(key)
    const isCurrent = (): boolean => scope.isSame(context)
    const isRead = isFirst && (await story.refresh(context.storyId, { isCurrent, accepts: isNativeDirectionProject }))
    if (counts() && !(isRead && isCaughtUp())) offers.say(NOT_READ)
  }

  async function explain(outcome: ContractOutcome, project: CreationProject, context: ContractContext): Promise<void> {
    // A later outcome replaces latestOutcome during a wait, and from then on this one may no
    // longer overwrite the notice.
    const counts = (): boolean => scope.isSame(context) && latestOutcome === outcome
    const version = (): number | undefined => story.project.value?.version
    if (outcome.status === 'accepted') {
      if (offers.isOutdated(outcome.nativeWritingProposalRef)) offers.say(REPLACED)
    } else if (outcome.status === 'stale') {
      await catchUp(context, JSON.stringify(context), () => version() !== project.version, counts)
    } else if (outcome.status === 'prerequisite') {
      // With version 3 here and 4 in the answer, the blockers belong to a project that the page
      // doesn't have, so it is read again and has to arrive at 4. An answer without a version
      // counts as being about this one, and its blockers are explained.
      const { projectVersion = project.version, blockers = [] } = outcome.current ?? {}
      if (projectVersion !== project.version) {
        const key = JSON.stringify([context, project.version, projectVersion])
        await catchUp(context, key, () => version() === projectVersion, counts)
      } else offers.say(prerequisiteNotice(project, [...(outcome.blockers ?? []), ...blockers]))
    } else offers.say(refusalNotice(outcome.status))
  }

  async function ask(): Promise<void> {
    const project = story.project.value
    const context = scope.context()
    if (!isAllowed() || !project || !context.ownerId || !context.sessionId || !context.storyId) return
    // Has to come before the request, or a proposal that arrives during it would be noted as an
    // old one.
    noteSeen()
    const outcome = await preparer.prepare({ project, context, existingOffer: offers.offer.value })
    if (!scope.isSame(context) || outcome.status === 'deduplicated') return
    if (outcome.status === 'skipped') {
      if (outcome.reason === 'retry_limit') offers.say(ASK_NEXT_VISIT)
      return
    }
    // The chat may have brought a proposal during the request. considerLatest takes that one up,
    // so a notice about this outcome would no longer fit, unless both are the same proposal.
    const newer = newerInChat()
    const isItself = outcome.status === 'accepted' && isSameProposal(outcome.nativeWritingProposalRef, newer)
    if (newer && !isItself) return
    latestOutcome = outcome
    await explain(outcome, project, context)
  }

  // A string, so that the watchers react to changed values and not merely to another context
  // object.
  const place = computed(() => JSON.stringify([isReady.value, isAllowed(), scope.context()]))
  watch([place, fromChat, offers.retries], considerLatest, { immediate: true })
  // Changes of the proposal and the offer lead here too, so the same question can come up
  // repeatedly; ask ends silently when the preparer reports "deduplicated".
  watch(
    [place, story.project, offers.proposal, offers.offer],
    () => {
      const mayAsk = isReady.value && scope.isActive() && !isOnlyReading() && isAllowed()
      if (mayAsk && isNativeDirectionProject(story.project.value)) void ask()
    },
    { immediate: true },
  )

  return { ask }
}

const isSameProposal = (first: WritingProposalRef, second: WritingProposalRef | undefined): boolean =>
  first.nativeHandoffId === second?.nativeHandoffId
