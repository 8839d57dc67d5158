/*
 * Runs the page on which an invited person writes, sends and checks an answer. On load it first
 * looks for a record of an answer sent earlier; without one it opens the invitation and puts the
 * stored draft into the field. The core holds state, target and scope, and the delivery works on
 * that same core. Work that waits takes a capture first and asks it after the wait, so a result
 * that comes too late changes nothing. A change of login either carries the words over to the
 * account or empties the page.
 */
import { computed, onScopeDispose } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { isServerTimeKnown } from '@/platform/clock'
import { goUp, onHide, onLoad, onShow, onUnload } from '@/platform/page-host'
import { copyAnswer } from '../copy-answer'
import { keepAnswerDraft, readAnswerDraft } from '../invitation/answer-draft'
import { answerRecoveryStore } from '../invitation/answer-recovery'
import {
  applyInviteDecision,
  confirmAuthorization,
  createAnswerSession,
  decisionOf,
} from '../invitation/answer-session'
import { captureInterviewScope, subscribeInterviewScope } from '../invitation/interview-scope'
import { fetchInterviewInvite } from '../invitation/invitation-api'
import { forgetOldWords } from '../invitation/old-words'
import { createAnswerCore } from './answer-core'
import { createAnswerDelivery } from './answer-delivery'
import { openInvitation } from './open-invitation'

/** The page on which somebody who was invited answers. Call it in the page's setup. */
export function useAnswerPage() {
  const core = createAnswerCore()
  const { state } = core
  const keepDraft = (text: string): void => keepAnswerDraft(inviteId, text, core.scope())
  // forgetVisit clears loadedId, so the next load runs in full instead of returning at its first
  // line.
  const delivery = createAnswerDelivery(core, { reopen, keepDraft, forgetVisit: () => void (loadedId = undefined) })
  let inviteId = ''
  // Starts undefined, not '', so that a link without an id still gets through load once and shows
  // its message.
  let loadedId: string | undefined
  let visitor = getConsumerSession().captureSession()

  async function load(): Promise<void> {
    // onLoad and onShow both call load. The second call for the same id ends here.
    if (inviteId === loadedId) return
    loadedId = inviteId
    core.endWork()
    core.enterScope()
    visitor = getConsumerSession().captureSession()
    core.target = undefined
    Object.assign(state, { sent: null, isLoading: true })
    core.show(confirmAuthorization(createAnswerSession(inviteId)))
    const isCurrent = core.capture()
    try {
      await (inviteId ? findAnswer(isCurrent) : core.tell('failed', '缺少采访邀请标识'))
    } catch {
      if (isCurrent()) core.tell('failed', '暂时无法恢复采访记录，请重新打开邀请')
    }
    // A load that was overtaken must not end the loading state of the one that replaced it.
    if (!isCurrent()) return
    state.isLoading = false
    await delivery.verify()
  }

  /** An earlier visit may have sent one. Only without it the invitation is opened. */
  async function findAnswer(isCurrent: () => boolean): Promise<void> {
    // Somebody else may have typed here days ago. Only an answer of the server tells how old their words are.
    if (!isServerTimeKnown()) await fetchInterviewInvite(inviteId)
    // Awaited before the reads below, so that words past their time are cleared out before any are
    // shown.
    await forgetOldWords()
    const sent = await answerRecoveryStore.read(inviteId, core.scope())
    if (!isCurrent()) return
    if (!sent) return reopen(readAnswerDraft(inviteId, core.scope()))
    // An empty text removes the draft. From here on the words come from the record of the sent
    // answer.
    keepDraft('')
    state.sent = sent
    const phase = sent.receipt ? 'complete' : 'unknown'
    // The record has no text once the answer is confirmed or the text has outlived its time; the
    // field is then empty.
    const { interviewId, text: draftText = '' } = sent
    core.show({ ...state.session, phase, interviewId, draftText, message: '正在核验原回答' })
  }

  async function reopen(draftText: string): Promise<void> {
    // The words travel inside the session that openInvitation is given. A null result means that
    // other work has taken over, and the page is left as it is.
    const session = { ...confirmAuthorization(createAnswerSession(inviteId)), draftText }
    const opened = await openInvitation(session, core.capture())
    if (!opened) return
    core.target = opened.target
    core.show(opened.session)
  }

  /** A browser may learn late who is signed in. Somebody who signs in anew may be another person. */
  const hasBecomeKnown = (): boolean => core.scope().ownerScope === 'anonymous' && visitor.isCurrent()

  /** Their words stay in the field while the invitation is opened for them. */
  async function goOn(): Promise<void> {
    const own = readAnswerDraft(inviteId, captureInterviewScope())
    // Words already kept for the account come first: own "A" and field "B" give "A\nB", and an
    // empty part adds no line.
    const draftText = [own, state.session.draftText].filter(Boolean).join('\n')
    // The order matters. This removes the draft under the anonymous scope, which the core still
    // holds; after enterScope the same function writes under the account's scope. The other way
    // round, the guest's copy would stay on the phone.
    keepDraft('')
    core.endWork()
    core.enterScope()
    core.target = undefined
    keepDraft(draftText)
    core.show({ ...state.session, draftText })
    const isCurrent = core.capture()
    const sent = await answerRecoveryStore.read(inviteId, core.scope()).catch(() => null)
    if (!isCurrent()) return
    // The account may have answered this invitation before. That answer is then loaded in place of
    // opening a new one.
    if (sent) return loadAnew()
    const opened = await openInvitation(confirmAuthorization(createAnswerSession(inviteId)), isCurrent)
    if (!opened) return
    core.target = opened.target
    // Takes the text from the state again, not from draftText above, because typing goes on during
    // the wait.
    core.show({ ...opened.session, draftText: state.session.draftText })
  }

  function loadAnew(): Promise<void> {
    loadedId = undefined
    return load()
  }

  onLoad((query) => {
    inviteId = query.inviteId || query.id || ''
    void load()
  })
  onShow(async () => {
    core.isVisible = true
    await load()
    // For an id already loaded, load returns at once, so this call is what asks again about an
    // open answer when the page comes back.
    if (state.session.phase !== 'complete') await delivery.verify()
  })
  onHide(() => void (core.isVisible = false))
  onUnload(core.endWork)
  onScopeDispose(
    subscribeInterviewScope(() => {
      // The cases build on their order. A guest who becomes known keeps a completed page; with
      // nothing sent, the load starts anew or goOn carries the words over. The rest, such as
      // another account or a sent answer still open, is emptied. That clears the page without
      // calling keepDraft, so the draft stays under its former owner's key.
      if (core.scope().current()) return
      if (hasBecomeKnown() && state.session.phase === 'complete') return
      if (hasBecomeKnown() && !state.sent) return void (state.isLoading ? loadAnew() : goOn())
      core.endWork()
      core.target = undefined
      Object.assign(state, { sent: null, isLoading: false })
      const emptied = { ...state.session, messages: [], draftText: '' }
      core.show(applyInviteDecision(emptied, decisionOf('account_mismatch', '登录状态已更新，请重新打开采访邀请')))
    }),
  )

  return {
    state,
    /** The text is still there, so it can be sent again. */
    canResend: computed(() => state.sent?.text !== undefined),
    submit: delivery.submit,
    verify: () => delivery.verify(),
    resend: () => delivery.verify({ mayResend: true }),
    edit(draftText: string): void {
      const { session } = state
      if (['complete', 'expired', 'revoked'].includes(session.phase)) return
      // The first edit turns "ready" into "chatting"; other phases, such as "failed" or "unknown",
      // stay as they are.
      core.show({ ...session, draftText, phase: session.phase === 'ready' ? 'chatting' : session.phase })
      keepDraft(draftText)
    },
    copy: () => copyAnswer(state.session.draftText),
    async leave(): Promise<void> {
      await goUp('/pages/h5/h5-accept', { inviteId })
    },
  }
}
