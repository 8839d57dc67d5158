import { getAccountState } from '@/features/account/account-state'
import { showModal } from '@/platform/messages'

/**
 * The yes to a story that was given on another page than its chat. It is kept in memory alone, so that only a tap can order a
 * story, and never an address or what is stored.
 */
let given: { storyId: string; accountId: string | null } | undefined

export function giveStoryOrder(storyId: string): void {
  given = { storyId, accountId: getAccountState().getAccountId() }
}

/** True once for each yes. */
export function takeStoryOrder(storyId: string): boolean {
  const isGiven = given?.storyId === storyId && given.accountId === getAccountState().getAccountId()
  if (isGiven) given = undefined
  return isGiven
}

/** Asks for the yes where no contract is seen that tells the price. */
export async function wantsStoryWritten(costHint: string): Promise<boolean> {
  const content = `会按已确认的内容写出整个故事，${costHint || '写作会使用积分'}。`
  const question = { title: '现在开始写这个故事？', content, confirmText: '开始写', cancelText: '先不写' }
  return (await showModal(question)) === 'confirmed'
}
