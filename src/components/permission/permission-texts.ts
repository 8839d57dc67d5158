/**
 * Holds the words shown around permission requests in two tables, one for the notice before the
 * system asks and one for the modal after it has refused. The types of valid kinds are derived
 * from the keys, so a new entry extends them by itself and a misspelt kind fails the type check.
 * The tables overlap without matching: 'camera-photo' has only refusal words, 'image-save-poster'
 * only a notice.
 */
const MICROPHONE = '麦克风权限使用说明'

/** Why the app is about to ask the system for something. */
export const PERMISSION_NOTICE_TEXTS = {
  'image-save-red-carpet': {
    title: '保存红毯纪念照使用说明',
    content:
      '保存红毯纪念照需要向系统相册写入本次生成的三张图片；如系统请求照片或存储权限，仅用于本次保存。拒绝后仍可在应用内查看纪念照。',
  },
  'image-save-share': {
    title: '保存分享图使用说明',
    content:
      '保存分享图需要向系统相册写入这张图片；如系统请求照片或存储权限，仅用于本次保存。拒绝后仍可查看分享图或复制链接。',
  },
  'camera-scan': {
    title: '相机权限使用说明',
    content: '扫一扫需要相机权限，用于识别好友二维码，以查看对方资料或发起好友申请。拒绝仅影响扫码，不影响其他功能。',
  },
  'microphone-creation': {
    title: MICROPHONE,
    content:
      '语音输入需要麦克风权限，用于录制您的讲述并转换为文字。录音会发送至Tavlo服务器和火山引擎语音识别服务。拒绝后仍可使用键盘输入。',
  },
  'microphone-ceremony': {
    title: MICROPHONE,
    content:
      '首映礼录音需要麦克风权限，用于录制开场或谢幕语音。确认提交后会上传并用于本场首映礼。拒绝仅影响录音，不影响其他功能。',
  },
  'microphone-cast': {
    title: MICROPHONE,
    content:
      '参演声音素材需要麦克风权限，用于录制您的声音。录音先作为本地草稿，确认上传后用于您授权的角色声音制作。拒绝仅影响录音，不影响其他功能。',
  },
  'microphone-asset-library': {
    title: MICROPHONE,
    content:
      '资产库声音采集需要麦克风权限。录音仅用于当前本地预览，不会上传到服务器；可试听后选择是否保留。拒绝仅影响录音。',
  },
  'video-album': {
    title: '选择视频使用说明',
    content:
      '上传宣发视频将打开系统视频选择器；如系统请求照片、视频或存储权限，用于展示相册并读取您选择的视频。选择后将上传至Tavlo服务器，用作本作品的宣发视频。取消不影响其他功能。',
  },
  'image-save': {
    title: '保存图片使用说明',
    content:
      '保存好友二维码需要向系统相册写入这张图片；如系统请求照片或存储权限，仅用于本次保存。拒绝后仍可在应用内展示二维码。',
  },
  'image-save-poster': {
    title: '保存海报使用说明',
    content:
      '保存纪念海报需要向系统相册写入这张图片；如系统请求照片或存储权限，仅用于本次保存。拒绝后仍可在应用内查看海报。',
  },
  'image-save-invitation': {
    title: '保存邀请函使用说明',
    content:
      '保存首映礼邀请函需要向系统相册写入这张图片；如系统请求照片或存储权限，仅用于本次保存。拒绝后仍可在应用内查看邀请函。',
  },
} as const

export type PermissionNoticeKind = keyof typeof PERMISSION_NOTICE_TEXTS

interface PermissionPrompt {
  /**
   * Stands right before the fixed words of a title, so 相机 becomes 相机权限未开启.
   */
  permission: string
  /**
   * Follows 如需 in the middle of a sentence, so it is a bare verb phrase without punctuation.
   */
  action: string
  /**
   * Completes the sentence that names the app's settings, so it too goes without punctuation.
   */
  setting: string
  /** What the user can do without it. */
  alternative: string
}

/**
 * Only what the camera entries have in common; each adds its own `action` and `alternative` after
 * the spread.
 */
const camera = { permission: '相机', setting: '开启相机' }
const microphone = { permission: '麦克风', setting: '开启麦克风' }

/** The words of the way to the system's settings, once the system has refused. */
export const PERMISSION_PROMPTS = {
  'camera-scan': { ...camera, action: '扫码', alternative: '' },
  'camera-photo': { ...camera, action: '拍照', alternative: '也可以从相册选择图片。' },
  'microphone-creation': { ...microphone, action: '语音输入', alternative: '也可以使用键盘输入。' },
  'microphone-cast': { ...microphone, action: '录制参演声音', alternative: '' },
  'microphone-asset-library': { ...microphone, action: '录制资产库声音', alternative: '' },
  'microphone-ceremony': { ...microphone, action: '录制音色样本', alternative: '也可以上传音频或使用平台音色。' },
  'image-save': { permission: '照片', action: '保存图片', setting: '允许添加照片', alternative: '' },
} as const satisfies Record<string, PermissionPrompt>

/**
 * The table uses `satisfies` rather than a type annotation, which would widen its keys to `string`
 * and let any kind pass here.
 */
export type PermissionPromptKind = keyof typeof PERMISSION_PROMPTS
