/*
 * Fetches the creator's nickname and offers it as the author's name. suggest() only parks the
 * nickname in waiting; the watcher puts it into the form once nothing is being written or
 * submitted, after checking again that the visit lasts and the name is still wanted.
 */
import { shallowRef, watch } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { fetchConsumerIdentity } from '@/features/account/consumer-profile'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import type { StoryInfoCore } from './story-info-core'

/** Puts the creator's nickname into a story that has no author yet, unless they write one themselves. */
export function useAuthorSuggestion(core: StoryInfoCore) {
  const { state } = core
  const hint = shallowRef('')
  /** Waits until nothing is being written that it would disturb. */
  const waiting = shallowRef<{ nickname: string; isCurrent: () => boolean }>()
  let hasTyped = false

  const isWanted = (): boolean => !hasTyped && !state.form.authorName.trim() && state.reviewState !== 'reviewing'

  watch([waiting, core.isWriting, () => state.isSubmitting], () => {
    if (!waiting.value || core.isWriting() || state.isSubmitting) return
    const { nickname, isCurrent } = waiting.value
    // Cleared before the checks, so a nickname is tried once and then either used or dropped.
    waiting.value = undefined
    if (!isCurrent() || !isWanted()) return
    // Twelve characters still fit; thirteen leave the field empty and show the hint.
    if (nickname.length > 12) return void (hint.value = '昵称超过12个字，请填写作者名')
    // savedValues() puts this name in place of the saved one, so the nickname doesn't count as a
    // change that the creator made.
    core.suggestedAuthor = nickname
    core.edit({ authorName: nickname })
  })

  return {
    hint,
    async suggest(): Promise<void> {
      const isCurrent = core.capture()
      if (!isWanted()) return
      const profile = await fetchConsumerIdentity(getConsumerApiClient(), getConsumerLoginIdentity() ?? undefined)
      // The account may have changed during the request, so the profile must belong to whoever is
      // signed in now.
      if (!isCurrent() || !profile.ok || profile.data.userId !== getAccountState().getAccountId()) return
      const nickname = profile.data.defaultNickname.trim()
      if (nickname) waiting.value = { nickname, isCurrent }
    },
    /** The story was loaded anew. */
    reset(): void {
      hasTyped = false
      hint.value = ''
      core.suggestedAuthor = ''
    },
    noteTyping(): void {
      hasTyped = true
      hint.value = ''
      core.suggestedAuthor = ''
    },
  }
}
