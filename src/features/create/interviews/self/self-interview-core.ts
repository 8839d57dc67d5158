import { takeUpDraft } from './kept-answers'
import { followAnswer, type SelfAnswerDraft } from './self-answer-draft'
import { createSelfAnswerMemory } from './self-answer-memory'
import type { SelfInterview, SelfInterviewSummary } from './self-answer-records'

export interface SelfInterviewView {
  items: SelfInterviewSummary[]
  interview: SelfInterview | null
  /** Empty when there is none. */
  activeQuestionId: string
  /** Of the shown interview, by question. */
  drafts: Map<string, SelfAnswerDraft>
  loading: boolean
  /** There was an answer since the last reset. */
  loaded: boolean
  error: string
}

export interface SessionScope {
  accountId: string | null
  sessionGeneration: number
}

export type SelfInterviewCore = ReturnType<typeof createSelfInterviewCore>

const NO_ACCESS = '当前会话或采访权限已失效，请重新选择采访。'

/** After these nothing of an interview may stay on the screen. */
export const isAccessLost = (status: number): boolean => status === 401 || status === 403 || status === 404

export const emptySelfInterviewView = (error = ''): SelfInterviewView => ({
  items: [],
  interview: null,
  activeQuestionId: '',
  drafts: new Map(),
  loading: false,
  loaded: false,
  error,
})

/** What loading an interview and answering it have in common: the view, and everything that was typed. */
export function createSelfInterviewCore(readScope: () => SessionScope, changed: () => void) {
  let view = emptySelfInterviewView()
  const memory = createSelfAnswerMemory()
  /** By interview. They outlive a look at another one. */
  const drafts = new Map<string, Map<string, SelfAnswerDraft>>()
  let epoch = 0
  let load = { number: 0, interviewId: null as string | null }

  function endLoad(): void {
    load = { number: load.number + 1, interviewId: null }
    view.loading = false
  }

  function reset(error = ''): void {
    epoch += 1
    drafts.clear()
    memory.forgetAll()
    view = emptySelfInterviewView(error)
    endLoad()
    changed()
  }

  /** Call it before waiting for the server. */
  function capture(): () => boolean {
    const own = epoch
    const { accountId, sessionGeneration } = readScope()
    return () => {
      const now = readScope()
      const isSameSession = now.accountId === accountId && now.sessionGeneration === sessionGeneration
      return own === epoch && Boolean(now.accountId) && isSameSession
    }
  }

  return {
    view: (): SelfInterviewView => view,
    memory,
    changed,
    reset,
    capture,
    endLoad,
    isSignedIn: (): boolean => Boolean(readScope().accountId),
    draftOf: (interviewId: string, questionId: string) => drafts.get(interviewId)?.get(questionId),

    /** Of several loads only the latest counts. */
    beginLoad(interviewId: string): () => boolean {
      const own = { number: load.number + 1, interviewId }
      load = own
      view.loading = true
      view.error = ''
      const isSameScope = capture()
      return () => own === load && isSameScope()
    },

    showInterview(reply: SelfInterview): void {
      const interview = memory.refresh(reply)
      const { interviewId, questions } = interview
      const own = drafts.get(interviewId) ?? new Map<string, SelfAnswerDraft>()
      drafts.set(interviewId, own)
      for (const question of questions) {
        const draft = own.get(question.questionId)
        // What takes no answer any more shows only what its author has typed, not an older answer of theirs.
        const isOpen = question.canAnswer || draft?.busy || draft?.pending
        if (draft && isOpen) followAnswer(draft, question)
        else own.set(question.questionId, takeUpDraft(interviewId, question))
      }
      const isStillAsked = questions.some(({ questionId }) => questionId === view.activeQuestionId)
      const activeQuestionId = isStillAsked ? view.activeQuestionId : (questions[0]?.questionId ?? '')
      view = { ...view, interview, activeQuestionId, drafts: own }
    },

    showList(items: SelfInterviewSummary[]): void {
      view = { ...view, items, interview: null, activeQuestionId: '', drafts: new Map() }
    },

    /** The server gives this interview to the user no more, or nothing at all. */
    loseAccess(status: number, interviewId: string, isLoading = false): void {
      if (status === 401 || !interviewId) return reset(NO_ACCESS)
      drafts.delete(interviewId)
      memory.forget(interviewId)
      if (load.interviewId === interviewId) endLoad()
      const isShown = view.interview?.interviewId === interviewId
      if (isLoading || isShown) view = emptySelfInterviewView(NO_ACCESS)
      else view.items = view.items.filter((item) => item.interviewId !== interviewId)
      changed()
    },
  }
}
