import { onScopeDispose, shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { hasConsumerSession, requireConsumerSession } from '@/features/account/session-guard'
import { withQuery } from '@/lib/query'
import { showToast } from '@/platform/messages'
import { onShow, onUnload, usePage } from '@/platform/page-host'
import { createSelfAnswersClient } from './self-answers-client'
import { createSelfInterviewController } from './self-interview-controller'
import { emptySelfInterviewView } from './self-interview-core'

/** The page on which authors answer their own interviews. What they type waits for them on the phone. */
export function useSelfInterviewPage() {
  const account = getAccountState()
  const view = shallowRef(emptySelfInterviewView())
  const controller = createSelfInterviewController(
    createSelfAnswersClient(),
    () => ({ accountId: account.getAccountId(), sessionGeneration: account.getSessionGeneration() }),
    () => void (view.value = controller.snapshot()),
    (text) => void showToast({ text }),
  )
  let interviewId = (usePage().options.interviewId ?? '').trim()
  let isAdmitted = false

  function begin(isAllowed: boolean): void {
    isAdmitted = isAllowed
    if (isAllowed) void controller.load(interviewId)
    else view.value = emptySelfInterviewView('请登录后查看本人的采访。')
  }

  const enter = (): void => begin(requireConsumerSession(withQuery('/pages/create/interview', { interviewId })))

  function open(nextId: string): void {
    interviewId = nextId
    void controller.load(nextId)
  }

  onShow(() => void (isAdmitted || enter()))
  onUnload(controller.reset)
  onScopeDispose(
    // The page may lie below another one, so it leads nobody to the sign-in. The end of the session does that.
    account.subscribe(() => {
      if (!isAdmitted) return
      controller.reset()
      begin(hasConsumerSession())
    }),
  )

  return { view, controller, open, reload: enter }
}
