/*
 * Supplies the state and the actions of the page that follows an upload. On load the address
 * parameters go through resolveCastCompletion, whose answer sets texts, notice and isComplete.
 * Sharing depends on isComplete, so it is refused for a doubtful result and also for a sample,
 * which shows its finished texts all the same.
 */
import { shallowReactive } from 'vue'
import { readSessionOwner } from '@/features/account/session-currency'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import { buildPublicShareUrl } from '@/lib/share-url'
import { goUp, onLoad, openPage, switchTab, usePage } from '@/platform/page-host'
import type { CastStatus } from '../cast-link'
import { resolveCastCompletion } from './completion'
import { COMPLETE_TEXTS, sampleCompleteTexts, UNCONFIRMED_TEXTS, type CastCompleteContext } from './complete-texts'

/** The page that tells an invitee what became of their material. Call it in the page's setup. */
export function useCastCompletePage() {
  // Only the exact value 1 makes it a sample. It is read once, at setup.
  const isSample = usePage().options.visualSeed === '1'
  const sharing = useNativeSharePanel()
  // Shallow: a context has to be replaced as a whole, since a change inside it wouldn't reach the
  // page.
  const state = shallowReactive({
    context: { ...UNCONFIRMED_TEXTS, roleName: '角色' } as CastCompleteContext,
    notice: null as CastStatus | null,
    isComplete: false,
  })

  onLoad(({ role, outcome = '', mediaId = null, correlationId = null }) => {
    const roleName = role || (isSample ? '外婆' : '角色名称未提供')
    const result = resolveCastCompletion({ visualSeed: isSample, outcome, mediaId, correlationId, roleName })
    const { realComplete, statusMessage, statusKind, contextRoleName } = result
    const usual = realComplete ? COMPLETE_TEXTS : UNCONFIRMED_TEXTS
    // After a matching handover the role name is the one that was sent, otherwise the one from the
    // address. The title falls back to 参演作品.
    const texts = { ...usual, roleName: contextRoleName, workTitle: result.workTitle ?? usual.workTitle }
    state.context = isSample ? sampleCompleteTexts(contextRoleName) : texts
    state.isComplete = realComplete
    state.notice = statusMessage ? { text: statusMessage, kind: statusKind ?? 'warning' } : null
  })

  return {
    state,
    isSample,
    sharing,
    share(): void {
      if (!state.isComplete) {
        state.notice = { text: '完成态未确认，无法分享成功证据', kind: 'warning' }
        return
      }
      const { roleName, body } = state.context
      const shareUrl = buildPublicShareUrl('/pages/h5/app-download', { from: 'cast-complete' }) ?? ''
      sharing.open({ title: `我已提交「${roleName}」参演素材`, subtitle: body, shareUrl })
    },
    /** It has no invitation to any of them. */
    openPremiere: () => switchTab('/pages/launch/conference'),
    openApp: () => openPage('/pages/h5/app-download'),
    async leave(): Promise<void> {
      // A guest without an account has no list of roles either.
      await goUp(readSessionOwner() ? '/pages/me/my-cast-roles' : '/pages/h5/app-download')
    },
  }
}
