/*
 * Answers a chat message and moves the chat's story on where the message calls for it. The
 * interview handlers are asked first; after them a project on the native path goes to
 * answerPresentation, a project focused on a stage takes the message as a remark, and the rest
 * goes to the interviewer, after whose reply beginStory may create the story. A reply comes in two
 * halves: its text is ready at once, while its receipt is a function that runs later and may be
 * given the answer, and that is when an asset is delivered or a proposal attached.
 */
import { isConfirmItemText } from '@/features/create/project/review-items'
import type { Chat, CreationWorld } from '../creation-world'
import { reply } from '../interviewer/interview'
import { deliver, deliveryStateOf, nextStage, presentationOf, settleDelivery } from './deliveries'
import { newestHandoff, offerWriting, proposalOf } from './handoffs'
import { answerInterviewEnd, answerInvitation } from './interview-handoffs'
import { startLoop } from './loops'
import { change, confirmAsset, createProject, NATIVE_PATH, putDraft, settledProject } from './projects'
import { createRewrite, createStory } from './create-story'
import type { MessageOrder, StoryReply } from './story-reply'
import { hashOf, storiesOf, storyOfChat, type Story } from './story-world'

/** So much must be told before a story can be seen in it. */
const TOLD_ENOUGH = 3
const REWRITE = /重写|再写一/
/**
 * Matches anywhere in the message. Once a message refers to the current delivery, this pattern
 * alone decides between a redraft and a confirmation: whatever doesn't match counts as a yes.
 */
const NO = /不对|不是|不像|不好|改|换|重来/

/** Answers a message, and moves the story on that the chat works on. */
export function answerMessage(creation: CreationWorld, chat: Chat, order: MessageOrder): StoryReply {
  // The second handler is asked only if the first returns nothing, and either answer ends the turn
  // before the story is looked at.
  const ofInterview = answerInvitation(creation, chat, order) ?? answerInterviewEnd(creation, chat, order)
  if (ofInterview) return ofInterview
  const story = storyOfChat(creation, chat.chatId)
  const project = story && settledProject(story)
  if (story && project?.executionPath === NATIVE_PATH) return answerPresentation(creation, story, order)
  if (story && project?.focus.mode === 'creation' && project.focus.stage) {
    const { stage } = project.focus
    // The page sends the yes itself, as a command.
    if (project.reviewLedger && isConfirmItemText(order.text)) return plain('好，这一条就这么定了。')
    ;(story.remarks[stage] ??= []).push(order.text.trim().replace(/[。！？]+$/, ''))
    putDraft(story, project, stage)
    change(story, project)
    return plain(`记下了。我已经把这一点写进去，你可以再看一眼；还有别的想法，也接着说。`)
  }
  const text = reply(chat.interview, order.text)
  // With told at 2 the interviewer's reply stands alone; at 3, with no story yet, the story begins
  // on this same message. Chats with an interviewPresetVersion don't begin one here.
  if (story || chat.interview.told < TOLD_ENOUGH || chat.state?.interviewPresetVersion) return plain(text)
  return beginStory(creation, chat, text)
}

const plain = (text: string): StoryReply => ({ text, receipt: () => ({}) })

function beginStory(creation: CreationWorld, chat: Chat, text: string): StoryReply {
  const story = createStory(creation, chat)
  if (storiesOf(creation).road === 'talk') {
    story.isReviewed = false
    // This path is what sends the chat's later messages to answerPresentation. On this road the
    // interviewer's text isn't used, because the first asset is the reply.
    createProject(story, NATIVE_PATH)
    return present(creation, story, '听到这儿，我心里已经有一个故事了。')
  }
  story.loop = startLoop(creation)
  const materialAssessment = {
    status: 'sufficient',
    snapshotHash: hashOf(story.telling),
    cardEligibility: { eligible: true },
    optionalDeepening: [],
    keyFactBlockers: [],
    dimensions: {},
  }
  return { text, receipt: () => ({ materialAssessment }) }
}

/** Puts the next asset into the talk, with the question whether it is right. */
function present(creation: CreationWorld, story: Story, opening: string): StoryReply {
  const { project } = story
  const stage = nextStage(story)
  // A function, so that the state is read when the receipt runs, after deliver, and not when the
  // text is made.
  const state = () => ({ creationDeliveryState: deliveryStateOf(creation, story.chatId) })
  if (!project) return plain(opening)
  if (!stage) {
    const text = `${opening}五样都定下来了。下面是这个故事的约定，你确认以后，我就开始写。`
    return { text, receipt: state }
  }
  putDraft(story, project, stage, stage === 'method' ? 'method-1' : undefined)
  project.focus = { mode: 'creation', stage }
  change(story, project)
  const text = `${opening}${presentationOf(story, stage)}`
  return {
    text,
    receipt(answer) {
      if (answer) deliver(story, stage, answer)
      return state()
    },
  }
}

/** The story couldn't be written, or shall be written once more. Its teller may say yes again. */
function offerAgain(creation: CreationWorld, story: Story, text: string): StoryReply {
  // Made once and outside the receipt, so that the answer and the receipt carry the same
  // reference.
  const nativeWritingProposalRef = proposalOf(offerWriting(creation, story))
  return {
    text,
    receipt(answer) {
      if (answer) answer.nativeWritingProposalRef = nativeWritingProposalRef
      return { nativeWritingProposalRef }
    },
  }
}

function answerPresentation(creation: CreationWorld, story: Story, order: MessageOrder): StoryReply {
  if (order.nativeWritingRetryOf) {
    return offerAgain(creation, story, '我重新准备好了故事契约。你确认以后，我再开始写。')
  }
  const written = newestHandoff(creation, story)
  if (written?.writing?.manuscript && REWRITE.test(order.text)) {
    const text = '好，我按之前定下的要点再写一版，原来那一稿给你留着。你确认以后，我就开始写。'
    return offerAgain(creation, createRewrite(creation, story, written.nativeHandoffId), text)
  }
  const { project, currentDeliveryId } = story
  const stage = nextStage(story)
  const deliveryId = order.creationDeliveryRef?.deliveryId
  // A yes or no counts only for the delivery that is current now. A message without a reference,
  // or with that of an earlier delivery, changes nothing.
  if (!project || !stage || !deliveryId || deliveryId !== currentDeliveryId) {
    return plain('我听着呢。想改哪一样，直接说就行；要是没有别的，就回答我上一个问题。')
  }
  if (NO.test(order.text)) {
    ;(story.remarks[stage] ??= []).push(order.text.trim().replace(/[。！？]+$/, ''))
    return present(creation, story, '好，我改了一下。')
  }
  confirmAsset(story, project, stage, order.clientRequestId ?? deliveryId)
  settleDelivery(story)
  // No stage is left after the last confirmation, so the project becomes ready here, before
  // present is called and closes with the agreement instead of another asset.
  if (!nextStage(story)) {
    project.readiness = { ready: true, blockers: [], materialHash: hashOf(story.telling), sceneMaterials: {} }
    project.readiness.outlineHash = project.assets.outline?.confirmed?.hash
  }
  change(story, project)
  const next = present(creation, story, '好，这一样定了。')
  const creationAnswerState = { status: 'confirmed', deliveryId, clientRequestId: order.clientRequestId }
  // The inner receipt has to run, because it delivers the next asset; the confirmation is then
  // added to what it returns.
  return { text: next.text, receipt: (answer) => ({ ...next.receipt(answer), creationAnswerState }) }
}
