/*
 * Loads the list or one interview into the shared core and changes the draft of the active
 * question. Sending and checking answers is added from the delivery, which works on the same core
 * and so sees the same drafts. A load first registers with the core, then waits, and touches the
 * view only if it is still the current one. After `changed`, readers take a fresh snapshot.
 */
import { interviewErrorStatus } from '../invitation/interview-failure'
import { createSelfAnswerDelivery } from './self-answer-delivery'
import { keepDraft } from './kept-answers'
import type { SelfAnswerDraft } from './self-answer-draft'
import type { SelfAnswersClient } from './self-answers-client'
import { createSelfInterviewCore, isAccessLost, type SelfInterviewView, type SessionScope } from './self-interview-core'

const nothing = (): void => undefined

/** Lets authors answer the questions of their own interviews. `changed` hears when there is a new snapshot to take. */
export function createSelfInterviewController(
  client: SelfAnswersClient,
  readScope: () => SessionScope,
  changed: () => void = nothing,
  notify: (text: string) => void = nothing,
) {
  const core = createSelfInterviewCore(readScope, changed)

  // Without an id it loads the list. Both a reply and a failure are dropped when a later load, a
  // reset or another session has come in between.
  async function load(interviewId = ''): Promise<void> {
    if (!core.isSignedIn()) return core.reset()
    const isCurrent = core.beginLoad(interviewId)
    changed()
    try {
      const show = await (interviewId ? readInterview(interviewId) : readList())
      if (!isCurrent()) return
      show()
      // Showing has put a new view object in place, so the view is asked for again instead of
      // being held in a variable.
      core.view().loaded = true
      // An answer to the interview before may have failed while this one was on its way.
      core.view().error = ''
    } catch (error) {
      if (!isCurrent()) return
      failLoad(interviewErrorStatus(error) ?? 0, interviewId)
    }
    // Losing access has already ended this load and announced the change, so the check fails then
    // and the rest is skipped.
    if (!isCurrent()) return
    core.endLoad()
    changed()
  }

  // Returns the showing as a function, so that `load` can check whether it is still current
  // between the reply and the change of the view.
  async function readInterview(interviewId: string): Promise<() => void> {
    const interview = await client.read(interviewId)
    return () => core.showInterview(interview)
  }

  async function readList(): Promise<() => void> {
    const items = await client.list()
    return () => core.showList(items)
  }

  function failLoad(status: number, interviewId: string): void {
    if (isAccessLost(status)) return core.loseAccess(status, interviewId, true)
    const view = core.view()
    // The list has the empty id on both sides, so a failed refresh of a list on the screen also
    // gives a notice and keeps the content.
    const isOnScreen = (view.interview?.interviewId ?? '') === interviewId
    if (view.loaded && isOnScreen) notify('暂时无法刷新采访，已保留当前内容。')
    else view.error = '暂时无法读取这份采访，请重试或返回选择采访。'
  }

  /** Not while an answer is on its way. */
  function changeDraft(changes: Partial<SelfAnswerDraft>): void {
    const { interview, drafts, activeQuestionId } = core.view()
    const draft = drafts.get(activeQuestionId)
    if (!interview || !draft || draft.busy || draft.pending) return
    Object.assign(draft, changes)
    // Compared with undefined, because emptied text has to be kept as well. A tick alone does not
    // store the draft.
    if (changes.text !== undefined) keepDraft(interview.interviewId, activeQuestionId, draft)
    changed()
  }

  return {
    ...createSelfAnswerDelivery(core, client),
    // A deep copy, since drafts are changed in place and a reader must not see that halfway. It is
    // also a new object each time, which a shallow ref needs in order to notice it.
    snapshot: (): SelfInterviewView => structuredClone(core.view()),
    load,
    reset: (): void => core.reset(),
    question(questionId: string): void {
      const view = core.view()
      if (!view.interview?.questions.some((question) => question.questionId === questionId)) return
      view.activeQuestionId = questionId
      changed()
    },
    // New words withdraw the confirmation, which was given for the old ones.
    edit: (text: string): void => changeDraft({ text, confirmed: false, message: '' }),
    confirm: (confirmed: boolean): void => changeDraft({ confirmed }),
  }
}
