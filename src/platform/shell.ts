import { isReleaseBuild } from '@/lib/build-settings'

/**
 * The door between the app and the phone that it runs in. The shell sets `window.tavloShell` before the app's script
 * starts. A module that the shell does not offer is absent, and callers treat that as an answer.
 */
export interface TavloShell {
  /** Settles when every module can be called. */
  readonly ready: Promise<void>
  readonly modules: Partial<ShellModules>
}

export interface ShellModules {
  system: SystemModule
  splash: SplashModule
  links: LinkModule
  statusBar: StatusBarModule
  tabBar: TabBarModule
  textZoom: TextZoomModule
  keyboard: KeyboardModule
  network: NetworkModule
  memory: MemoryModule
  systemLog: SystemLogModule
  orientation: OrientationModule
  screenBrightness: ScreenBrightnessModule
  screenAwake: ScreenAwakeModule
  privacy: PrivacyModule
  files: FileModule
  nativeFiles: NativeFileModule
  resourceCache: ResourceCacheModule
  swipeBack: SwipeBackModule
  pictures: Partial<PictureModule>
  documents: DocumentModule
  codeScanner: CodeScannerModule
  share: Partial<ShareModule>
  wallets: WalletModule
  appStore: AppStoreModule
  permissions: PermissionModule
  alert: AlertModule
  viewDelivery: ViewDeliveryModule
  'lumo-secure-session': SecureSessionModule
  lumoStreamingRecorder: StreamingRecorderModule
  androidMediaRecorder: AndroidMediaRecorderModule
  appAudioRecorder: AppAudioRecorderModule
  recorderManager: RecorderManagerModule
  lumoMediaUpload: MediaUploadModule
  lumoEpisodeEntryVideo: EpisodeEntryVideoModule
  lumoDanmakuInput: DanmakuInputModule
  lumoHomeCommentInput: CommentInputModule
  lumoPremiereCeremonyNative: ReaderAudioModule & Partial<VoiceSampleModule>
  windows: WindowModule
  appEvents: AppEventModule
  'lumo-ad-runtime': AdRuntimeModule
  updates: UpdateModule
}

/** Puts newer pages and scripts over the shell that is installed. iOS has none. Every call may fail. */
export interface UpdateModule {
  /** Grow with each version: of what runs now, and of the shell around it. */
  resourceVersionCode(): Promise<number>
  nativeVersionCode(): Promise<number>
  /** Into a private file of this name. Fails after 60 s without a byte. */
  download(
    url: string,
    name: string,
    progress: (received: number, total: number) => void,
  ): Promise<{ status: number; path: string }>
  /** Missing on shells that count no digest: the app reads the file then, piece by piece. */
  describe?(path: string): Promise<{ size: number; md5: string }>
  size(path: string): Promise<number>
  readSlice(path: string, start: number, length: number): Promise<Uint8Array>
  remove(path: string): Promise<void>
  install(path: string): Promise<void>
  restart(): Promise<void>
  quit(): void
}

export interface EdgeInsets {
  top: number
  right: number
  bottom: number
  left: number
}

export interface SystemInformation {
  /** "app" or "app-harmony" in a phone's shell. */
  family?: string
  osName?: string
  platform?: string
  /** The system's name and version in one text, and the maker's own name for it. */
  system?: string
  romName?: string
  model?: string
  deviceModel?: string
  brand?: string
  deviceBrand?: string
  statusBarHeight?: number
  safeAreaInsets?: Partial<EdgeInsets>
}

export interface SystemModule {
  /** May throw. */
  read(): SystemInformation
}

/** Copies videos to a place of their own, and sends them from there while the app sleeps. Its answers are checked by callers. */
export interface MediaUploadModule {
  getMediaUploadCapabilities(): unknown
  prepareLocalMedia(options: object): Promise<unknown>
  inspectPreparedLocalMedia(stagedFileId: string): Promise<unknown>
  uploadPreparedRange(options: object): Promise<unknown>
  cancelNativeMediaTask(taskId: string): Promise<unknown>
  deletePreparedLocalMedia(stagedFileId: string): Promise<unknown>
}

export interface SplashModule {
  close(): void
}

export interface LinkModule {
  /** The latest link that opened the app, "" when there was none. It keeps its value between reads. */
  latest(): string
  onNewLink(listener: () => void): () => void
  /** The page's own address as it stood at load, where the shell runs in a browser. A phone has none. */
  address?(): WebAddress | undefined
  /** Opens an address in the system's browser. */
  openInBrowser?(url: string): Promise<void>
}

export interface WebAddress {
  origin: string
  pathname: string
  search: string
  hash: string
}

export interface StatusBarModule {
  setColors(colors: { foreground: '#000000' | '#ffffff'; background: string }): void
  read(): { style: string; background: string }
}

/** Phones whose shell draws a tab bar of its own. May throw. */
export interface TabBarModule {
  hide(): void
}

/** Android's text zoom of the web view, in percent. May throw. */
export interface TextZoomModule {
  read(): number
  set(percent: number): void
}

export interface KeyboardModule {
  /** Reports the keyboard's height in px, 0 when it is closed. */
  onHeight(listener: (height: number) => void): () => void
  hide(): void
}

export type NetworkType = 'wifi' | 'ethernet' | '2g' | '3g' | '4g' | '5g' | 'none' | 'unknown'

export interface NetworkModule {
  type(): Promise<NetworkType>
  onChange(listener: (type: NetworkType) => void): () => void
  /** Whether the user lets this app use data in the background. May throw. */
  isDataRestricted?(): boolean
}

export interface MemoryModule {
  onWarning(listener: () => void): () => void
}

/** Turns the screen. Every call may fail or throw. */
export interface OrientationModule {
  lock(orientation: 'landscape-primary' | 'portrait-primary'): Promise<void>
  isFullScreen(): boolean
  setFullScreen(isFullScreen: boolean): void
}

/** From 0 to 1. Android takes -1 too, which hands the brightness back to the system's own setting. Every call may fail. */
export interface ScreenBrightnessModule {
  read(): Promise<number>
  set(level: number): Promise<void>
}

/** Lets the screen stay on while nobody touches it. It may throw. */
export interface ScreenAwakeModule {
  keep(isWanted: boolean): void
}

/** Android only: whether the user has agreed to the privacy policy that the system shows before the first start. */
export interface PrivacyModule {
  hasAgreed(): boolean
}

/** Android only. May throw. */
export interface SystemLogModule {
  write(tag: string, text: string): void
}

export interface FileModule {
  /** Downloads to a temporary file, until the signal ends it. */
  download(
    url: string,
    signal?: AbortSignal,
    headers?: Readonly<Record<string, string>>,
  ): Promise<{ status: number; temporaryPath: string }>
  /** Moves a temporary file to the app's kept files and gives its final path. */
  keep(temporaryPath: string): Promise<string>
  /** Fails when the file does not exist. */
  size(path: string): Promise<number>
  remove(path: string): Promise<void>
  /** The paths of all files that the app keeps. */
  saved?(): Promise<string[]>
  /** Replaces a text file in the app's private documents. */
  writeDocument?(name: string, text: string): Promise<void>
  /**
   * Reads a whole file by any address that pickers, recorders and downloads hand out. A text holds one byte in each
   * character.
   */
  read?(path: string): Promise<Uint8Array | string>
}

/**
 * The phone's own file interface. Folders of the app are named like `_doc/`. What isn't there fails with an error whose
 * `code` is 1 or 14.
 */
export interface NativeFileModule {
  open(address: string): Promise<NativeFile>
  /** Copies into a folder of the app, which is made when it is missing. */
  copy(address: string, folder: string, name: string): Promise<NativeFile>
  /** Gives a file another name in its folder, at once and never in part. */
  rename(address: string, name: string): Promise<NativeFile>
  remove(address: string): Promise<void>
  /** The other forms of an address. Both may throw, and give "" when there is none. */
  toLocalUrl(path: string): string
  toAbsolutePath(path: string): string
  /** Android: a whole file as base64, by its absolute path. */
  readBase64?(absolutePath: string): Promise<string>
}

export interface NativeFile {
  readonly fullPath: string
  readonly localUrl: string
  readonly size: number
  /** Bytes, a data URL, or a text with one byte in each character: shells differ. */
  read(form: 'bytes' | 'data-url'): Promise<unknown>
}

/** What the web view keeps of pages and pictures by itself. Every call may fail or never answer. */
export interface ResourceCacheModule {
  /** In bytes. */
  size(): Promise<number>
  clear(): Promise<void>
}

export interface ShareCard {
  title?: string
  summary: string
  href: string
  imageUrl?: string
}

/** Hands a link to another app. A call settles when that app has been left again, or not at all. */
export interface ShareModule {
  /** The apps that take shared cards, such as "weixin". */
  providers(): Promise<string[]>
  share(card: ShareCard & { provider: 'weixin'; scene: 'WXSceneSession' | 'WXSceneTimeline'; type: 0 }): Promise<void>
  shareWithSystem(card: (ShareCard & { type: 'text' }) | { type: 'image'; imageUrl: string }): Promise<void>
}

export interface WalletPayment {
  provider: 'alipay' | 'wxpay'
  /** As the server has signed it. HarmonyOS takes texts only. */
  orderInfo: object | string
}

/** Hands payments to other apps. */
export interface WalletModule {
  /** The apps that are there, such as "alipay". */
  providers(): Promise<string[]>
  /** Settles with the other app's own word, whether it succeeded or failed, or never. */
  pay(payment: WalletPayment): Promise<unknown>
  /** Android only. Gives the environment that is in force now. */
  setAlipayEnvironment?(name: 'SANDBOX' | 'ONLINE'): Promise<string>
}

/** A product as the phone's store sells it in the buyer's country. */
export interface AppStoreProduct {
  productid: string
  price: number | string
  /** Such as "zh_CN@currency=CNY". */
  pricelocal: string
}

/** Stays in the store's queue until it is finished, also through a restart. */
export interface AppStoreTransaction {
  /** "0" is being paid, "1" is paid, "2" has failed, "3" is restored, "4" waits for somebody's approval. */
  state: string
  id?: string
  /** For whom it was bought, as the app said. */
  userName?: string
  productId?: string
  error?: unknown
}

/** iOS only. Every call may fail. */
export interface AppStoreModule {
  products(ids: readonly string[]): Promise<AppStoreProduct[]>
  /** Opens the store's sheet. May never settle. */
  pay(payment: { productId: string; userName: string }): Promise<AppStoreTransaction>
  /** Never asks for the store's password. */
  unfinished(): Promise<AppStoreTransaction[]>
  finish(transaction: AppStoreTransaction): Promise<void>
}

export interface PictureChoice {
  count: number
  sources: readonly ('album' | 'camera')[]
  quality: 'original' | 'compressed'
}

export interface ChosenPicture {
  path: string
  /** In bytes. */
  size?: number
}

/** The phone's pickers. They hide the app while they are open. Closing one without a choice fails with "… cancel". */
export interface PictureModule {
  choose(choice: PictureChoice): Promise<ChosenPicture[]>
  chooseMedia(choice: PictureChoice): Promise<ChosenPicture[]>
  saveToAlbum(path: string): Promise<void>
  /** Android only: any file that the system offers. Copies it for the app until it is cancelled or discarded. */
  openDocuments(choice: { count: number; maxBytes: number }, onResult: (json: string) => void): PictureDocuments
}

export interface PictureDocuments {
  cancel(): void
  discard(path: string): void
}

/** The phone's own picker for files. It hides the app while it is open. */
export interface DocumentModule {
  /** Gives a path that the app can read. Closing it without a choice fails with "… cancel". Without extensions: any file. */
  choose(extensions?: readonly string[]): Promise<string>
}

/** Reads QR codes, with the camera or from the album. It hides the app while it is open. */
export interface CodeScannerModule {
  /** Gives the code's text. Closing it fails with "… cancel". */
  scan(): Promise<string>
}

export type PermissionName = 'camera' | 'microphone' | 'photo' | 'photo-add'

/** "present": the system may ask again. "always": only its settings help. */
export type PermissionAnswer = 'granted' | 'denied' | 'denied-present' | 'denied-always' | 'unknown'

/** What the system lets the app do. Every call may throw or fail. */
export interface PermissionModule {
  /** "undecided" until the system has asked the user. */
  status(permission: PermissionName): 'authorized' | 'denied' | 'restricted' | 'undecided'
  /** Lets the system ask the user, where that is needed. */
  request?(permission: PermissionName): Promise<PermissionAnswer>
  /** Opens the app's page in the system's settings. */
  openSettings(): Promise<void>
}

/** Android's own dialog, drawn above everything. */
export interface AlertModule {
  /** Answers with what was tapped; a dismissed dialog says no. Gives the call that takes it away. */
  show(
    alert: { title: string; message: string; confirmText: string; cancelText?: string },
    answer: (isConfirmed: boolean) => void,
  ): () => void
}

/** iOS only: the swipe from the left edge that goes back. "none" means that it is off. Both calls may throw. */
export interface SwipeBackModule {
  read(): string | undefined
  set(style: string): void
}

/** Shells that run a page's view in a process of its own deliver late; the posed phone can do so too. */
export interface ViewDeliveryModule {
  readonly delayMs: number
}

/** One secret text that survives restarts. Every call may fail with an error that carries a numeric `code`, or hang. */
export interface SecureSessionModule {
  read(): Promise<string | null | undefined>
  write(text: string): Promise<void>
  delete(): Promise<void>
  /** The same for a second, separate text, used by the payment sandbox's build. */
  readSandbox(): Promise<string | null | undefined>
  writeSandbox(text: string): Promise<void>
  deleteSandbox(): Promise<void>
}

/** Android only: records into files of its own, which it keeps for their owner. Answers at once; may throw. */
export interface StreamingRecorderModule {
  /** JSON; `uploadRanges` tells that the file may be uploaded while it grows. */
  startRecording(ownerId: string, takeId: string, maxDurationMs: number): string
  /** JSON with the frames since the last call. */
  drainRecording(takeId: string): string
  /** JSON with the finished file. */
  stopRecording(takeId: string): string
  cancelRecording(takeId: string): void
  ownsRecording(ownerId: string, path: string): boolean
  readRecordingBase64(ownerId: string, path: string): string
  readRecordingRangeBase64(ownerId: string, path: string, offset: number, length: number): string
  deleteRecording(ownerId: string, path: string): void
}

/** Android's own recorder, with its own numbers for sources and formats. Every call may throw. */
export interface AndroidMediaRecorderModule {
  create(): AndroidMediaRecorder
}

export interface AndroidMediaRecorder {
  onError(listener: () => void): void
  setAudioSource(source: number): void
  setOutputFormat(format: number): void
  setAudioEncoder(encoder: number): void
  setAudioSamplingRate(hertz: number): void
  setAudioChannels(count: number): void
  setAudioEncodingBitRate(bitsPerSecond: number): void
  setOutputFile(absolutePath: string): void
  prepare(): void
  start(): void
  stop(): void
  release(): void
  /** The loudest since the last call, up to 32767. */
  getMaxAmplitude(): number
}

/** iOS: records a file into a folder of the app. Both calls may throw. */
export interface AppAudioRecorderModule {
  create(): AppAudioRecorder
}

export interface AppAudioRecorder {
  record(
    options: { format: string; samplerate: string; filename: string },
    done: (path: string) => void,
    fail: (error: unknown) => void,
  ): void
  stop(): void
}

/**
 * HarmonyOS: one recorder for everything, which doesn't say for which recording it reports, and tells only who has asked
 * last. An error also says that a call has taken the microphone.
 */
export interface RecorderManagerModule {
  start(settings: { duration: number; sampleRate: number; format: string }): void
  stop(): void
  onStop(listener: (report: { tempFilePath?: string; duration?: number }) => void): void
  onError(listener: (error: unknown) => void): void
}

export type DanmakuInputAction = 'draft' | 'send' | 'enable' | 'disable' | 'close' | 'unavailable'

/**
 * Android only: a text field of the system's own for danmaku. It belongs to one screen at a time, the owner, and each
 * opening is a session. Every call may throw.
 */
export interface DanmakuInputModule {
  supportsDanmakuInput(): boolean
  /** The listener stays registered until the owner is released. */
  prepareDanmakuInput(
    owner: string,
    listener: (session: string, action: DanmakuInputAction, value?: string) => void,
  ): void
  showDanmakuInput(
    owner: string,
    session: string,
    draft: string,
    enabled: boolean,
    busy: boolean,
    fontMultiplier: number,
  ): void
  updateDanmakuInput(owner: string, session: string, enabled: boolean, busy: boolean, fontMultiplier: number): void
  hideDanmakuInput(owner: string, session: string, immediate: boolean): void
  releaseDanmakuInput(owner: string): void
}

/**
 * Android only: text fields of the system's own for comments. Each lies over the element of the page whose id it has. Every
 * call may throw.
 */
export interface CommentInputModule {
  supportsHomeCommentInput(): boolean
  /** The listener stays registered until the field is released. */
  mountHomeCommentInput(id: string, webViewId: string, draft: string, listener: CommentInputListener): void
  updateHomeCommentInput(
    id: string,
    target: string,
    replyLabel: string,
    busy: boolean,
    draft: string,
    revision: string,
    fontMultiplier: number,
  ): void
  setHomeCommentDraft(id: string, draft: string): void
  focusHomeCommentInput(id: string, isFocused: boolean, ticket: string): void
  releaseHomeCommentInput(id: string): void
}

/** "draft" and "send" tell the text, its target and revision; "focus" and "blur" the ticket that asked for it. */
export type CommentInputListener = (
  event: 'ready' | 'draft' | 'focus' | 'blur' | 'send' | 'unavailable',
  ...texts: readonly string[]
) => void

/**
 * Plays stories that are read aloud, one file at a time. Every player has an id; a call for one that is gone may throw.
 */
export interface ReaderAudioModule {
  /** The listener hears of every event, with the place in the file, until the player is closed. */
  prepareReaderAudio(id: string, path: string, startMs: number, listener: ReaderAudioListener): void
  playReaderAudio(id: string): void
  pauseReaderAudio(id: string): void
  closeReaderAudio(id: string): void
}

/**
 * "paused" was asked for, "system-paused" is the system's own doing, and after "interrupted", by a call for one, the file
 * has to be prepared anew. "progress" comes while it plays.
 */
export type ReaderAudioEvent =
  | 'ready'
  | 'playing'
  | 'paused'
  | 'system-paused'
  | 'interrupted'
  | 'progress'
  | 'ended'
  | 'error'

export type ReaderAudioListener = (event: ReaderAudioEvent, timeMs: number) => void

/**
 * Samples of authors' voices, in files that the phone keeps for one account each. What it tells of them is checked by
 * callers. Every call may fail: with "ceremony_recording_store_failed" when there is no room for a file.
 */
export interface VoiceSampleModule {
  /** Lets the user pick an MP3 or M4A of 30 s at most, and keeps a copy. Null when nothing was picked. */
  pickRecording(accountId: string): Promise<unknown>
  /** Keeps a copy of a file. The phone measures it when it isn't told how long it takes. */
  saveRecording(temporaryPath: string, accountId: string, durationMs?: number): Promise<unknown>
  /** What the phone told when it saved the file. */
  statRecording(savedFilePath: string, accountId: string): Promise<unknown>
  deleteRecording(savedFilePath: string, accountId: string): Promise<void>
}

/**
 * Plays an episode behind the page, ready before the player page is. Every player has a token; a call for one that is gone
 * may throw.
 */
export interface EpisodeEntryVideoModule {
  /** True when a player was made and loads the source. */
  warmEntryVideo(token: string, sourceUrl: string, isDiagnosing: boolean): Promise<unknown>
  stageEntryVideoHost(token: string): void
  attachEntryVideo(token: string, webViewId: string): void
  /** JSON with what happened since the last call; nothing when the player is gone. */
  pollEntryVideo(token: string): Promise<string | undefined>
  setEntryVideoFit(token: string, isCover: boolean): void
  setEntryVideoFastPlayback(token: string, isFast: boolean): void
  layoutEntryVideo(token: string, left: number, top: number, width: number, height: number, viewportWidth: number): void
  commandEntryVideo(
    token: string,
    command: 'play' | 'pause' | 'stop' | 'seek',
    positionMs: number,
    sequence: number,
  ): void
  dropEntryVideo(token: string): void
}

/** Windows of the phone's own. They lie above each other, and each has a view of its own. Every call may throw. */
export interface WindowModule {
  /** The one that this script runs in. */
  readonly own: NativeWindow
  find(id: string): NativeWindow | undefined
  create(id: string, style: WindowStyle, page: WindowPage): NativeWindow
}

export interface NativeWindow {
  readonly id: string
  /** The window that it belongs to. */
  readonly parentId?: string
  /** The one page that it shows. The app's own window has none, because it shows them all. */
  readonly page?: Partial<WindowPage>
  /** At once, without an animation. */
  show(onShown: () => void): void
  hide(): void
  close(): void
}

export interface WindowStyle {
  position: 'absolute'
  left: string
  top: string
  width: string
  height: string
  background: string
}

/** How a window draws its page. What belongs to the phone's page host is only handed on. */
export interface WindowPage {
  /** The route. */
  path: string
  defaultFontSize: number
  viewport: number
  host: string
  origin: string
  originId?: string
  originType?: string
}

/** Messages that reach every window of the app, the sender's own too. */
export interface AppEventModule {
  emit(name: string, message: object): void
  on(name: string, listener: (message: unknown) => void): () => void
}

/** The outside advertising network, in test builds only. May throw. */
export interface AdRuntimeModule {
  /** Starts it before its first ad is wanted. */
  prepare(): void
}

declare global {
  interface Window {
    tavloShell?: TavloShell
  }
}

/**
 * Settles once the phone's modules can be called. False: the phone build was opened outside its shell, or a released one
 * in a shell that can't keep its session secret. The user has been told.
 */
export async function whenShellReady(): Promise<boolean> {
  if (!__PHONE__) return true
  await window.tavloShell?.ready
  const canStart = isReleaseBuild() ? shellModule('lumo-secure-session') : window.tavloShell
  if (!canStart) showNeedsApp()
  return Boolean(canStart)
}

function showNeedsApp(): void {
  const notice = document.createElement('p')
  notice.textContent = '请在 Tavlo App 中打开'
  notice.style.cssText = 'display: grid; place-items: center; height: 100%; margin: 0; color: #4d465c'
  document.querySelector('#app')?.replaceChildren(notice)
  // A shell covers the page until the app says otherwise.
  shellModule('splash')?.close()
}

/** A module of the phone's shell, or nothing when the shell or the module is missing. */
export function shellModule<Name extends keyof ShellModules>(name: Name): ShellModules[Name] | undefined {
  return typeof window === 'undefined' ? undefined : window.tavloShell?.modules[name]
}
