/** All that the server does for films that their authors upload. It is loaded when it is first needed. */
export {
  createManualPromoControlPlane,
  createManualPromoControlPlane as createManualPromoHttp,
} from './manual-promo-control-plane'
export { deletePromoVideo } from './delete-promo-video'
export { listPromoVideosMine } from './list-promo-videos'
export { decodeManualPromoUploadSession } from './upload-session'
