import { computed, nextTick, onBeforeUnmount, ref, watch, type Ref } from 'vue'
import { useInputLayer } from '@/components/shell/input-layer'
import { findDanmakuInput, type DanmakuInputAction, type DanmakuInputModule } from '@/platform/danmaku-input'
import { onFontScaleChange } from '@/platform/font-scale'
import { useLayer } from '@/platform/layers'
import { createDanmakuInputSession } from './danmaku-input-session'
import type { DanmakuViewState } from './use-episode-danmaku'

interface DanmakuScreenProps {
  readonly landscapeFullscreen?: boolean
  readonly minorMode?: boolean
  readonly pageVisible?: boolean
  readonly danmaku?: Pick<DanmakuViewState, 'composerOpen' | 'draft' | 'enabled' | 'sending'> | null
}

interface DanmakuInputHandlers {
  draft(text: string): void
  send(text: string): void
  enable(): void
  disable(): void
  close(): void
}

/**
 * Android phones can have a text field of their own for danmaku, which then opens in the place of the composer. The
 * result tells whether it does; while it doesn't, the screen shows the composer.
 */
export function useNativeDanmakuInput(
  ownerPrefix: 'home' | 'player',
  props: DanmakuScreenProps,
  handlers: DanmakuInputHandlers,
): Readonly<Ref<boolean>> {
  const input = findDanmakuInput()
  const isSupported = ref(Boolean(input))
  const isInUse = computed(() => isSupported.value && !props.landscapeFullscreen && !props.minorMode)
  // After a failure, the composer takes over with the same draft.
  if (input) followScreen(input, ownerPrefix, props, handlers, isInUse, () => (isSupported.value = false))
  return isInUse
}

let ownerCount = 0

function followScreen(
  input: DanmakuInputModule,
  ownerPrefix: string,
  props: DanmakuScreenProps,
  handlers: DanmakuInputHandlers,
  isInUse: Readonly<Ref<boolean>>,
  giveUp: () => void,
): void {
  ownerCount += 1
  const session = createDanmakuInputSession(input, `${ownerPrefix}-danmaku-${ownerCount}`, {
    onAction,
    onFailure: giveUp,
  })
  const isHidden = (): boolean => props.pageVisible === false
  const isWanted = computed(() => isInUse.value && !isHidden() && props.danmaku?.composerOpen === true)

  function onAction(action: DanmakuInputAction, text: string): void {
    switch (action) {
      case 'draft':
        return handlers.draft(text)
      case 'send':
        handlers.send(text)
        return void nextTick(update)
      case 'enable':
        return handlers.enable()
      case 'disable':
        return handlers.disable()
      case 'close':
        handlers.draft(text)
        return handlers.close()
      case 'unavailable':
        return giveUp()
    }
  }

  function update(): void {
    if (props.danmaku) session.update(props.danmaku)
  }

  function follow(): void {
    if (isWanted.value && props.danmaku && !session.isOpen()) session.open(props.danmaku)
    if (isWanted.value || !session.isOpen()) return
    session.close(!isInUse.value || isHidden())
    if ((isHidden() || props.minorMode) && props.danmaku?.composerOpen) handlers.close()
  }

  useInputLayer(() => isWanted.value)
  // Nothing of it stands on the page, but a way back must close it, and not leave the page.
  useLayer({ back: () => handlers.close(), isShown: () => isWanted.value })
  watch(isWanted, follow, { immediate: true })
  watch([() => props.danmaku?.enabled, () => props.danmaku?.sending], update)
  const stopFollowingFontScale = onFontScaleChange(update)
  onBeforeUnmount(() => {
    stopFollowingFontScale()
    session.release()
  })
}
