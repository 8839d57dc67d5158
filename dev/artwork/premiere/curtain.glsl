// The left half of the curtain; the right one is its mirror image. It may be drawn aside by making it narrower.

float folds(vec2 p) {
  float x = p.x / size.x, y = p.y / size.y;
  float sway = .05 * sin(y * 2.6 + x * 5.) + .035 * noise(vec2(x * 7., y * 2.));
  float wide = .5 + .5 * sin((x + sway) * 2. * PI * 7.);
  float narrow = .5 + .5 * sin((x - sway * .6) * 2. * PI * 17. + 1.3);
  return pow(wide, .75) * .8 + narrow * .2 * (1. - .5 * y);
}

vec4 draw(vec2 p) {
  float height = folds(p);
  vec2 slope = vec2(folds(p + vec2(1, 0)) - height, folds(p + vec2(0, 1)) - height) * size.x * .055;
  float low = p.y / size.y, hem = size.y * .955 + 3. * height;
  vec3 cloth = velvet(slope, height, low) * (.93 + .14 * hash(floor(p * vec2(1, .3)))) * mix(.42, 1., smoothstep(0., .3, low));
  if (p.y > hem) cloth = gold(slope + vec2(.9 * sin(p.x * 2.2), -.2), height) * mix(1.25, .6, (p.y - hem) / (size.y - hem));
  if (abs(p.y - hem + 5.) < 2.4) cloth = gold(slope, height) * 1.5;
  return vec4(cloth, 1);
}
