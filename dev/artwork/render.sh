#!/bin/sh
# Draws the pictures that stand in for missing ones: ./render.sh (needs chromium and ImageMagick)
set -e
cd "$(dirname "$0")"
static=../../public/static

render() { # name, width, height, target, colours, pixels for each unit
  picture="/tmp/$(basename "$1").png"
  chromium --headless --no-sandbox --hide-scrollbars --default-background-color=00000000 \
    --force-device-scale-factor="${6:-1}" --window-size="$2,$3" --screenshot="$picture" "file://$PWD/$1.svg" 2>/dev/null
  convert "$picture" +dither -colors "${5:-96}" -strip -define png:compression-level=9 "$static/$4"
}

render default-user-avatar 240 240 profile/default-user-avatar.png
render default-cover 480 640 mine-ui/default-cover.png
render profile-header 880 480 mine-ui/header.png 256
render lumo-logo 256 256 lumo-logo.png
render welcome-coin 240 240 registration-welcome/coin.png
render empty-seat 400 320 points-center/empty.png
# With fewer colours, their pale edges get dark specks.
render empty-story 400 320 mine-ui/empty/story.png 4096 2
render empty-drama 400 320 mine-ui/empty/drama.png 4096 2
for kind in premiere views likes favorites orders; do
  render "mine/empty-$kind" 400 320 "mine-ui/empty/$kind.png" 4096 2
done
render mine/points-mailbox 240 240 mine-ui/points-mailbox-red.webp 4096 1.5
render library/empty 400 320 asset-library/empty.png 4096 2
render mine-services/earnings-cash 160 120 mine-services/earnings-cash.png 256 2
render mine-services/slot 176 28 mine-services/slot.png 256 2
for kind in cash failed; do
  render "mine-services/withdraw-$kind" 160 140 "mine-services/withdraw-$kind.png" 256 2
done
