// Between the curtains, the moment before she steps out.
#define GAIN .8
const vec3 EYE = vec3(-.25, 1.15, 4.4), LOOK = vec3(0, 1.38, 0);
const float ZOOM = 1.95, APERTURE = .025, FOCUS = 4.8, HAZE = .012;
const int LAMPS = 3;

Lamp lamp(int i) {
  if (i == 0) return spot(vec3(.5, 4.4, -9.), vec3(0, .6, -.3), vec3(1, .66, .36) * 560., .955);
  if (i == 1) return bulb(vec3(-1.6, 3.1, 2.2), vec3(1, .62, .42) * 6., .5);
  return bulb(vec3(1.9, 2.4, 1.8), vec3(1, .55, .35) * 2., .5);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  // Her hair is up, her gown sweeps the floor.
  vec3 q = p - vec3(0, 0, -.45);
  float gown = rod(q, vec3(0, .95, 0), vec3(0, .1, .04), .12, .36) * .8;
  add(scene, melt(max(gown, .01 - q.y), person(q, .3, 0., 0.), .08), 2.);
  add(scene, length(q - vec3(0, 1.69, .1)) - .05, 2.);
  float x = abs(p.x), folds = sin(x * 15. + 1.4 * sin(p.y * .8)) * .09 + sin(x * 37. + p.y) * .014;
  float gap = .42 + .34 * smoothstep(2.9, .1, p.y);
  add(scene, max(abs(p.z + folds) - .02, gap - x) * .42, 3.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return Surface(vec3(.2, .085, .04) * (.6 + .5 * step(.06, fract(p.x * 5.))), vec3(0), .45, .1);
  if (kind == 2.) return matt(p.y > 1.53 ? vec3(.03, .018, .014) : p.y > 1.4 ? vec3(.6, .38, .26) : vec3(.9, .84, .72));
  return matt(vec3(.68, .02, .03));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / -way.z;
  float rows = 0.;
  for (int i = 0; i < 16; i++) {
    float x = float(i) * .046 - .35;
    rows += bokeh(p, vec2(x, .16 + x * x * .5), .014) + bokeh(p, vec2(x + .02, .27 + x * x * .7), .012);
  }
  return way.z > 0. ? vec3(.002) : vec3(.01, .004, .006) + rows * vec3(1, .5, .2) * 1.6;
}
