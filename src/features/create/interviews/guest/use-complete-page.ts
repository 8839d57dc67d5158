/*
 * Shows an answer as filed once the server's receipt agrees with the ids in the address. Each show
 * of the page starts a check, and so can a change of login. The checks share one counter, and a
 * check whose number is no longer the latest drops its result. An earlier confirmation survives a
 * passing failure, but not a change from one account to another.
 */
import { onScopeDispose, shallowReactive } from 'vue'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { goUp, onLoad, onShow, onUnload, openPage, switchTab } from '@/platform/page-host'
import type { AnswerRequest } from '../invitation/answer-receipt'
import { captureInterviewScope, subscribeInterviewScope, type InterviewScope } from '../invitation/interview-scope'
import { fetchAnswerReceipt } from '../invitation/invitation-api'

const CHANGED = '登录状态已更新，请重新核验本次提交'
/** The server may only be out of reach for a moment: what it has confirmed before still holds. */
const PASSING_KINDS = ['network', 'timeout']

interface NamedAnswer extends AnswerRequest {
  answerId: string
}

/**
 * All five ids must be there and not empty; a partial address counts as none.
 */
function readAnswer({ answerId, interviewId, requestId, invitationId, questionId }: Record<string, string>) {
  const isNamed = answerId && interviewId && requestId && invitationId && questionId
  return isNamed ? { answerId, interviewId, requestId, invitationId, questionId } : undefined
}

/** The page that says that an answer was filed. The address alone proves nothing, so it asks for the receipt. */
export function useCompletePage() {
  const state = shallowReactive({ isVerified: false, canVerify: false, message: '' })
  let answer: NamedAnswer | undefined
  let scope: InterviewScope | undefined
  let checks = 0

  function doubt(message: string): void {
    Object.assign(state, { isVerified: false, message })
  }

  async function verify(): Promise<void> {
    const own = ++checks
    // Worked out before scope is replaced on the next line, since it asks about the scope of the
    // earlier check.
    const wasVerified = state.isVerified && (scope?.current() || scope?.ownerScope === 'anonymous')
    const ownScope = (scope = captureInterviewScope())
    if (!wasVerified) doubt('正在核验本次回答的提交回执…')
    if (!answer) return doubt('缺少原提交回执定位，请返回采访核验')
    const receipt = await fetchAnswerReceipt(answer)
    // If check 1 is still waiting when check 2 starts, checks is 2 and the late result of 1 ends
    // here.
    if (own !== checks) return
    if (!ownScope.current()) return doubt(CHANGED)
    if (!receipt.ok && wasVerified && PASSING_KINDS.includes(receipt.kind)) return
    // answerId is compared here because validateAnswerReceipt matches the request, invitation,
    // interview and question, but not the answer's own id.
    const isFiled = receipt.ok && receipt.data.status === 'confirmed' && receipt.data.answerId === answer.answerId
    if (isFiled) Object.assign(state, { isVerified: true, message: '' })
    else doubt('暂时无法确认这条回答的原提交回执，请返回采访核验')
  }

  onLoad((query) => {
    answer = readAnswer(query)
    state.canVerify = answer !== undefined
  })
  onShow(verify)
  // Raises the counter so that a check still under way finds itself outdated and leaves the state
  // alone.
  onUnload(() => void (checks += 1))
  onScopeDispose(
    subscribeInterviewScope(() => {
      if (!scope || scope.current()) return
      // A guest who becomes known has filed it all the same.
      if (scope.ownerScope === 'anonymous') return void verify()
      checks += 1
      doubt(CHANGED)
    }),
  )

  return {
    state,
    verify,
    async leave(): Promise<void> {
      await goUp('/pages/h5/app-download')
    },
    async startOwnStory(): Promise<void> {
      const outcome = await switchTab(CREATE_TAB)
      // Falls back to opening the tab as a page for the reason "failed" alone; other outcomes are
      // left as they are.
      if (!outcome.ok && outcome.reason === 'failed') await openPage(CREATE_TAB)
    },
  }
}
