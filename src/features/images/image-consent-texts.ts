/*
 * Holds the title, explanation and button text of the consent notice for each image purpose. The
 * Record type ties the table to ImagePurpose: a new purpose doesn't compile until it has its text
 * here. The texts promise when a picture is uploaded and who sees it, so they have to change
 * together with the flow they describe.
 */
import type { ImagePurpose } from './image-purposes'

interface ConsentText {
  title: string
  /** What becomes of the picture. */
  use: string
  /**
   * Matches the promise in use: labels with 上传 stand where confirming uploads the picture, the
   * others where it stays on the phone until a later step, or for good, as with
   * asset-library-photo.
   */
  confirmLabel: string
}

/** What the user is told before a picture is chosen and before it leaves the phone. */
export const IMAGE_CONSENT_TEXTS: Readonly<Record<ImagePurpose, ConsentText>> = {
  'red-carpet-photo': {
    title: '选择红毯人像',
    use: '选择的照片先用于本地预览，确认生成后才会上传，用于制作您本人的本次红毯纪念照；不会修改头像，也不会加入人物库。',
    confirmLabel: '使用这张照片',
  },
  'promo-local-reference': {
    title: '选择宣发参考照片',
    use: '用于本条宣发视频的形象参考，请确认照片清晰，并已获得相关人物的使用授权。',
    confirmLabel: '确认使用照片',
  },
  'asset-library-photo': {
    title: '选择资产参考照片',
    use: '照片仅用于当前资产库的本地预览，不会上传到服务器。离开预览或切换账号后，本次素材不作为正式资产保留。',
    confirmLabel: '使用这张照片',
  },
  'profile-avatar': {
    title: '更换头像',
    use: '点击“保存资料”后才会上传，并作为头像展示给其他用户。',
    confirmLabel: '使用这张照片',
  },
  'profile-cover': {
    title: '更换主页封面',
    use: '点击保存后才会上传，并作为主页背景展示给其他用户。',
    confirmLabel: '使用这张照片',
  },
  'novel-cover': {
    title: '上传故事封面',
    use: '确认上传后，图片将上传至Tavlo服务器，用作当前故事封面，并随作品的展示范围对读者展示。',
    confirmLabel: '确认上传封面',
  },
  'drama-cover': {
    title: '上传视频封面',
    use: '确认上传后，图片将上传至Tavlo服务器，用作当前视频封面，并随作品的展示范围对观众展示。',
    confirmLabel: '确认上传封面',
  },
  'promo-cover': {
    title: '上传宣发封面',
    use: '确认上传后，图片将上传至Tavlo服务器，用作宣发视频封面，并随宣发内容展示。',
    confirmLabel: '确认上传封面',
  },
  'cast-photo': {
    title: '选择参演照片',
    use: '照片用于本次参演的角色形象制作。确认选择后暂留本机，返回参演页面提交素材时才上传至Tavlo服务器；后续使用以该页面的肖像授权范围为准。',
    confirmLabel: '确认选择照片',
  },
  'self-photo': {
    title: '上传本人主演照片',
    use: '确认上传后，照片将作为本人主演素材存储于Tavlo服务器，用于您授权的角色形象制作。上传素材不代替后续的肖像授权确认。',
    confirmLabel: '确认上传照片',
  },
  'story-photo': {
    title: '上传故事照',
    use: '确认后，照片将上传至Tavlo服务器，保存为当前作品的故事照。',
    confirmLabel: '确认上传照片',
  },
  'growth-photo': {
    title: '上传成长照',
    use: '确认后，照片将上传至Tavlo服务器，保存为当前作品的成长照。',
    confirmLabel: '确认上传照片',
  },
  'ticket-screenshot': {
    title: '上传反馈截图',
    use: '确认上传后，截图将先上传至Tavlo服务器，提交反馈时关联工单，供客服和必要的处理人员排查问题。请先遮挡密码、证件号码等无关隐私信息。',
    confirmLabel: '确认上传截图',
  },
}
