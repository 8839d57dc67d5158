/*
 * Owns the native window over the ad slot, made with the page data of the template window, and
 * addresses the feed's commands to it. `prepare` has to come first, since `send` drops commands
 * while there is no window. A `mount` sent before the page listens waits in `pendingMount` until
 * `ready` passes it on. Closing the window also discards a waiting mount.
 */
import { writeLog } from '@/platform/log'
import { hideNativeWindow, type NativeWindow, type WindowModule, type WindowPage } from '@/platform/native-windows'
import type { Box } from '@/platform/element-box'
import { TEMPLATE_WINDOW_ID, type AddressedCommand, type HomeAdCommand, type MountCommand } from './home-ad-messages'

export interface HomeAdWindowSetup {
  api: () => WindowModule | undefined
  /** The home page's window, while the page is on top. */
  parent: () => NativeWindow | undefined
  emit: (command: AddressedCommand) => void
}

interface OwnedWindow {
  readonly window: NativeWindow
  /** The place that it was made for. */
  readonly key: string
  /** The page in it listens. */
  isReady: boolean
  pendingMount: MountCommand | null
}

let windowCount = 0

/** The window that lies over the feed's ad slot. It is kept as long as the slot stays where it is. */
export function createHomeAdWindow({ api, parent, emit }: HomeAdWindowSetup) {
  let owned: OwnedWindow | null = null
  let isDisposed = false

  function prepare(box: Box): NativeWindow | null {
    // A box at 0, 80 of 400 by 700 gives `0:80:400:700`; a change in any of the four numbers leads
    // to a new window.
    const key = [box.left, box.top, box.width, box.height].join(':')
    if (isDisposed) return null
    if (owned?.key === key) return owned.window
    // Closes before the checks below, so a refusal leaves no window at the old place.
    close()
    const windows = api()
    const home = parent()
    const template = windows?.find(TEMPLATE_WINDOW_ID)
    // `home` is undefined while the page is not on top, so no new window can be made then.
    if (!windows || !home || !template || template.parentId !== home.id) return refuse('template-parent-missing')
    template.hide()
    const page = readPage(template.page)
    if (!page) return refuse(`template-renderer-invalid flags=${JSON.stringify(describePage(template.page))}`)
    try {
      return open(windows, { ...page, originId: home.id }, box, key)
    } catch {
      close()
      return refuse('create-failed')
    }
  }

  function open(windows: WindowModule, page: WindowPage, box: Box, key: string): NativeWindow {
    windowCount += 1
    // The count keeps two ids apart that are made within the same millisecond.
    const id = `lumo-home-ad-owned-${Date.now()}-${windowCount}`
    const window = windows.create(id, styleFor(box), page)
    // Recorded before `hide`, so that `close` can still find the window if hiding it throws.
    owned = { window, key, isReady: false, pendingMount: null }
    window.hide()
    writeInfo(`window created id=${id}`)
    return window
  }

  function close(): void {
    const window = owned?.window
    // Forgotten first, so that `accepts` turns away messages from the window while it closes.
    owned = null
    if (!window) return
    hideNativeWindow(window.id)
    window.close()
  }

  const accepts = (windowId: string): boolean => windowId === owned?.window.id

  function send(command: HomeAdCommand): void {
    if (!owned) return
    // A mount still waiting must go, or `ready` would start an ad whose session is over. The
    // `release` itself is still emitted.
    if (command.type === 'release') owned.pendingMount = null
    // Only the latest mount is held; a newer one replaces it.
    if (command.type === 'mount' && !owned.isReady) owned.pendingMount = command
    else emit({ ...command, windowId: owned.window.id })
  }

  return {
    host: () => owned?.window ?? null,
    currentId: () => owned?.window.id ?? null,
    prepare,
    accepts,
    /** The page in the window has said that it listens. What was held back until then goes to it now. */
    ready(windowId: string): boolean {
      if (!owned || !accepts(windowId)) return false
      const { pendingMount } = owned
      // Marked as ready before `send` is called, which would otherwise hold the same mount back
      // again.
      Object.assign(owned, { isReady: true, pendingMount: null })
      if (pendingMount) send(pendingMount)
      return true
    },
    send,
    close,
    dispose(): void {
      close()
      isDisposed = true
    },
  }
}

const styleFor = ({ left, top, width, height }: Box) =>
  ({
    position: 'absolute',
    left: `${left}px`,
    top: `${top}px`,
    width: `${width}px`,
    height: `${height}px`,
    background: 'transparent',
  }) as const

function readPage(page: Partial<WindowPage> | undefined): WindowPage | null {
  const { path, defaultFontSize, viewport, host, origin, originType } = page ?? {}
  // `path` must not be empty, while `host` and `origin` only have to be strings.
  const areTexts = path && typeof host === 'string' && typeof origin === 'string'
  if (!areTexts || !isFiniteNumber(defaultFontSize) || !isFiniteNumber(viewport)) return null
  return { path, defaultFontSize, viewport, host, origin, ...(originType && { originType }) }
}

const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)

/**
 * Shows in the log which field made `readPage` refuse, by presence and type only, without the
 * values.
 */
const describePage = (page: Partial<WindowPage> | undefined) => ({
  rendererPresent: Boolean(page),
  pathPresent: Boolean(page?.path),
  fontSizeType: typeof page?.defaultFontSize,
  viewportType: typeof page?.viewport,
  hostPresent: typeof page?.host === 'string',
  originPresent: typeof page?.origin === 'string',
  originTypePresent: Boolean(page?.originType),
})

function refuse(reason: string): null {
  writeInfo(`window refused reason=${reason}`)
  return null
}

function writeInfo(text: string): void {
  writeLog({ level: 'info', source: 'features/consume/home/ad/home-ad-window', message: `[home-ad-item] ${text}` })
}
