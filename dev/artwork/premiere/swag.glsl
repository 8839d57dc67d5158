// What hangs from the top of the stage: cloth in bows, with a fringe of gold.

const float BOWS = 5.;

/** How deep a point lies in a bow: 0 at its top, 1 at its edge. */
float depth(vec2 p, float bow) {
  float s = (p.x / size.x * BOWS - bow - .5) / .62;
  return abs(s) > 1. ? 9. : (p.y / size.y + .02) / (.2 + .6 * (1. - s * s));
}

float folds(vec2 p, float bow) {
  float s = (p.x / size.x * BOWS - bow - .5) / .62, t = depth(p, bow);
  return pow(.5 + .5 * sin(2. * PI * (4.3 * pow(t, 1.3) + .12 * sin(s * 4. + bow))), .8) * (.6 + .4 * (1. - s * s));
}

vec4 bowAt(vec2 p, float bow) {
  float t = depth(p, bow), s = (p.x / size.x * BOWS - bow - .5) / .62;
  if (abs(s) > 1.) return vec4(0);
  float height = folds(p, bow);
  vec2 slope = vec2(folds(p + vec2(1, 0), bow) - height, folds(p + vec2(0, 1), bow) - height) * size.y * .07;
  if (t < 1.) return vec4(velvet(slope, height, .35 + .4 * t) * (.8 + .5 * t) * smoothstep(1.02, .8, abs(s)), 1);
  float fringe = (t - 1.) * (.2 + .6 * (1. - s * s)) * size.y;
  if (fringe > 15. + 1.5 * sin(p.x * 1.9)) return vec4(0);
  vec3 thread = gold(vec2(1.1 * sin(p.x * 1.9), fringe < 4. ? -.7 : .2), 1.);
  return vec4(thread * mix(1.5, .7, fringe / 15.), 1);
}

vec4 draw(vec2 p) {
  // The middle one hangs before its neighbours.
  for (int i = 0; i < 5; i++) {
    vec4 color = bowAt(p, float(int[](2, 1, 3, 0, 4)[i]));
    if (color.a > 0.) return color;
  }
  return vec4(0);
}
