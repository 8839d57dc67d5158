/** What is under way while an application is sent. */
export const SUBMISSION_PHASE_TEXTS = {
  idle: '正在提交申请',
  quoting: '正在确认积分',
  reading: '正在读取录音',
  uploading: '正在上传音色样本',
  verifying: '正在校验样本',
  applying: '正在确认档期',
}
export type SubmissionPhase = keyof typeof SUBMISSION_PHASE_TEXTS
