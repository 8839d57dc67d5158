/*
 * Sends the invite link to WeChat or the system's share sheet, or copies it. share first looks for
 * a thumbnail where one is needed, then hands over the link and records the action. One share runs
 * at a time; reset abandons it by raising a counter, after which its late callbacks neither close
 * the panel nor show a message.
 */
import { ref } from 'vue'
import { writeClipboard } from '@/platform/clipboard'
import { showToast } from '@/platform/messages'
import { createShareRuntime } from '@/platform/share'
import type { ShareChannel } from '../share-outcome'
import { dispatchNativeShare, shareWithTimeout } from '../share-service'
import type { StoryShareAction } from '../story-share-actions'
import { runShareMediaTask } from '../wechat-thumbnail'
import { findWechatThumbnail } from './find-thumbnail'
import type { NativeShareProps } from './native-share-types'
import type { ShareSession } from './use-share-session'

const ACTION_CHANNELS: Readonly<Record<ShareChannel, StoryShareAction['channel']>> = {
  'wechat-chat': 'wechat_chat',
  'wechat-moments': 'wechat_moments',
  system: 'system',
}

/** Hands the link to other apps, or to the clipboard. */
export function useShareChannels(props: NativeShareProps, session: ShareSession, close: () => void) {
  const isSharing = ref(false)
  let attempt = 0

  function reset(): void {
    attempt += 1
    isSharing.value = false
  }

  async function share(channel: ShareChannel): Promise<void> {
    // The sharer's number is still on its way while isLoadingPublicId is set, and a link sent now
    // would lack it.
    if (!session.checkSignedIn() || session.state.isLoadingPublicId || isSharing.value) return
    const isSession = session.capture()
    const current = ++attempt
    let hasEnded = false
    // Three ways to be outdated: this share has ended, the session has changed, or reset or a
    // newer share has raised the counter.
    const isCurrent = (): boolean => !hasEnded && isSession() && current === attempt
    // Copied at the tap, so a change during the thumbnail search doesn't alter what is sent.
    const payload = { ...session.payload.value }
    const record = session.createRecorder()
    const action = { actionId: session.createActionId(), channel: ACTION_CHANNELS[channel] }
    // Just one of the two hooks gets the recorder, so a share isn't recorded at both moments.
    const hook = props.trackDramaShares ? 'onHandedOff' : 'onInvoked'
    const { share: send } = shareWithTimeout({
      invoke: (request) =>
        dispatchNativeShare(request, createShareRuntime(), isCurrent, { [hook]: () => record(action) }),
      notify: (text) => void (isCurrent() && showToast({ text })),
      onHandoff: () => void (isCurrent() && close()),
    })
    isSharing.value = true
    try {
      // The system's share sheet gets no picture, so nobody waits for a search there.
      const imageUrl = channel === 'system' ? undefined : await findThumbnail(isCurrent)
      if (isCurrent()) await send(channel, { ...payload, imageUrl })
    } finally {
      hasEnded = true
      // After a reset the flag may already belong to the next share.
      if (current === attempt) isSharing.value = false
    }
  }

  async function findThumbnail(isCurrent: () => boolean): Promise<string | undefined> {
    const { target, kindLabel, loadContent } = session
    let hasEnded = false
    // Ends with the media task as well as with the share, so a search left behind tries no further
    // pictures.
    const isSearching = (): boolean => !hasEnded && isCurrent()
    const search = { props, target: target.value, kindLabel: kindLabel.value, loadContent, isCurrent: isSearching }
    const picture = await runShareMediaTask(isCurrent, () => findWechatThumbnail(search))
    hasEnded = true
    return picture
  }

  async function copyLink(onCopy: () => void): Promise<void> {
    if (!session.checkSignedIn() || session.state.isLoadingPublicId) return
    // Read once, so the link that was checked is the one that gets copied.
    const link = session.inviteLink.value
    if (!link) return void showToast({ text: '分享链接暂不可用' })
    // Recorder and id are made before the wait, so they belong to the moment of the tap.
    const record = session.createRecorder()
    const actionId = session.createActionId()
    onCopy()
    const isCopied = await writeClipboard(link)
    // Only a copy that worked is recorded; the visitor gets a toast either way.
    if (isCopied) record({ actionId, channel: 'copy_link' })
    showToast({ text: isCopied ? '链接已复制' : '复制失败，请重试' })
  }

  return { isSharing, reset, share, copyLink }
}
