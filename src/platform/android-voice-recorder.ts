import { shellModule, type StreamingRecorderModule } from './shell'

/** The recorder that keeps its own files. Only Android has one. */
export const androidVoiceRecorder = (): StreamingRecorderModule | undefined => shellModule('lumoStreamingRecorder')
