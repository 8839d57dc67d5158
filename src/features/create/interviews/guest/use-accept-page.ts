/*
 * Reads an invitation from the link, shows its title and questions, and leads on to the answer
 * page. The query yields an id or a problem; load then resolves the invitation, looks on the phone
 * for words already written, and fills the shared state. A statusMessage that isn't empty marks an
 * invitation that can't be accepted, and accept relies on that. Just the invitation id and the
 * sample flag go on to the answer page, which builds its own session.
 */
import { onScopeDispose, shallowReactive } from 'vue'
import { goUp, onLoad, openPage } from '@/platform/page-host'
import type { InterviewQuestion } from '../interview-records'
import { readAnswerDraft } from '../invitation/answer-draft'
import { answerRecoveryStore } from '../invitation/answer-recovery'
import {
  applyInviteDecision,
  confirmAuthorization,
  createAnswerSession,
  isSessionComplete,
  type InterviewAnswerSession,
} from '../invitation/answer-session'
import { captureInterviewScope, subscribeInterviewScope } from '../invitation/interview-scope'
import { forgetOldWords } from '../invitation/old-words'
import { resolveInterviewInvite } from '../invitation/resolve-invite'

/** Links travel through many hands: none may carry what opens an account or an answer. */
export const SENSITIVE_INVITE_PARAMS: readonly string[] = [
  'token',
  'access_token',
  'accessToken',
  'refresh_token',
  'refreshToken',
  'password',
  'authorization',
  'bearer',
  'capability',
  'capabilityToken',
  'code',
]

export interface InviteContext {
  inviter: string
  title: string
  context: string
  note: string
  questions: readonly InterviewQuestion[]
}

/**
 * Stands in state.context until an invitation has been read, and stays there when the first read
 * fails.
 */
const UNREAD: InviteContext = {
  inviter: '采访邀请',
  title: '请先验证邀请',
  context: '采访标题与问题将由服务端验证后展示。',
  note: '邀请无效、过期或已撤销时不会进入回答页。',
  questions: [],
}

type Query = Readonly<Record<string, string>>

/** Gives the id in the link, or what is wrong with the link. */
function readInviteId(query: Query): { inviteId: string } | { problem: string } {
  // Names are compared exactly, case included. The problem text repeats the name of the parameter
  // but not its value, because it ends up on the page as statusMessage.
  const secret = Object.keys(query).find((name) => SENSITIVE_INVITE_PARAMS.includes(name))
  if (secret) return { problem: `forbidden invite param: ${secret}` }
  const inviteId = (query.inviteId || query.id || '').trim()
  return inviteId ? { inviteId } : { problem: 'inviteId required' }
}

/** The page that an invitation opens. Call it in the page's setup. */
export function useAcceptPage() {
  const state = shallowReactive({
    context: UNREAD,
    isLoading: true,
    statusMessage: '',
    /** The invitation couldn't be read, and may be asked for again. */
    isUnread: false,
    /** The phone has words of theirs for this invitation, also when it takes none any more. */
    hasAnswer: false,
  })
  let session: InterviewAnswerSession | undefined
  let isSample = false
  let read = async (): Promise<void> => undefined

  async function load(inviteId: string, simulate?: string): Promise<void> {
    // Keeps the arguments for retry. Until load has run once, as after a link without an id, retry
    // does nothing.
    read = () => load(inviteId, simulate)
    Object.assign(state, { isLoading: true, isUnread: false, statusMessage: '' })
    session = createAnswerSession(inviteId)
    const result = await resolveInterviewInvite({ inviteId, visualSeed: isSample, simulate })
    // Runs for an unreadable invitation too, and before isLoading ends, so hasAnswer is settled by
    // the time the page stops loading.
    await lookForAnswer()
    state.isLoading = false
    state.isUnread = !result.ok
    if (!result.ok) return void (state.statusMessage = result.message)
    const { interview, decision } = result.data
    session = applyInviteDecision(session, decision)
    const { title, questions } = interview
    state.context = {
      inviter: '创作者邀请你',
      title: title || '采访邀请',
      context: `本次采访包含 ${questions.length} 个问题。`,
      note: '可在回答页输入文字，内容提交后仅回流给发起者用于创作。',
      questions,
    }
    // The context above is filled in for a closed invitation as well. The fallback text matters:
    // with an empty message accept would go through.
    if (decision.kind !== 'ready') state.statusMessage = session.message || '邀请不可用'
  }

  async function lookForAnswer(): Promise<void> {
    if (!session) return
    const { inviteId } = session
    const scope = captureInterviewScope()
    // A record that can't be read counts as none here, so the draft decides alone. If the scope
    // has changed during the wait, the result belongs to somebody else and is dropped.
    const sent = await answerRecoveryStore.read(inviteId, scope).catch(() => null)
    if (scope.current()) state.hasAnswer = sent !== null || readAnswerDraft(inviteId, scope) !== ''
  }

  const openAnswer = (inviteId = '') => openPage('/pages/h5/h5-chat', { inviteId, visualSeed: isSample && '1' })

  onLoad((query) => {
    void forgetOldWords()
    isSample = query.visualSeed === '1'
    const link = readInviteId(query)
    if ('inviteId' in link) return load(link.inviteId, query.simulate)
    // The sample needs no id: visualSeed "1" with a link that gives none loads 'sample-invite'
    // instead of showing the problem.
    if (isSample) return load('sample-invite', query.simulate)
    state.isLoading = false
    state.statusMessage = link.problem
  })

  // A browser may learn late who is looking.
  onScopeDispose(subscribeInterviewScope(() => void lookForAnswer()))

  return {
    state,
    retry: () => read(),
    async accept(): Promise<void> {
      // Does nothing before load has made a session, while it runs, or once a message is shown.
      if (!session || state.isLoading || state.statusMessage) return
      session = confirmAuthorization(session)
      if (isSessionComplete(session)) return
      await openAnswer(session.inviteId)
    },
    // Skips the checks of accept, so words kept on the phone can be reached even when the
    // invitation takes no answer any more.
    openAnswer: () => openAnswer(session?.inviteId),
    async leave(): Promise<void> {
      await goUp('/pages/h5/app-download')
    },
  }
}
