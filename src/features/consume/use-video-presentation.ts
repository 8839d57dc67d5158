export { useVideoPresentation } from './player/video-presentation'
