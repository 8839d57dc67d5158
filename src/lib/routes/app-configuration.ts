/** What holds for the whole app, where a page says nothing else. */
export const APP_CONFIGURATION = {
  appname: 'Tavlo',
  /** The page host opens this page by itself; the start-up then decides on the first page that is seen. */
  entryPagePath: 'pages/consume/home',
  pageOrientation: 'portrait',
  /** The window behind a page. */
  backgroundColor: '#f7f7f7',
  /** The status bar's texts. */
  titleColor: '#000000',
  /** The window shrinks above the soft keyboard. */
  softinputMode: 'adjustResize',
  /** For requests, sockets, uploads and downloads that name no limit of their own. */
  networkTimeoutMs: 60_000,
  scanFailureText: '未能识别二维码，请选择包含清晰二维码的图片',
  /** The feed's ad, drawn by the phone over the home page: parked out of sight until the feed moves it. */
  feedAdView: {
    id: 'lumo-home-ad-item',
    path: 'pages/consume/home-ad-carrier',
    style: { position: 'absolute', left: '0px', top: '-10000px', width: '1px', height: '1px', background: '#000000' },
  },
} as const
