// Nobody has played here since the war. She tries one key.
#define GAIN 1.
const vec3 EYE = vec3(-.2, 1.1, 5.6), LOOK = vec3(0, 1.28, 0);
const float ZOOM = 2.5, APERTURE = .03, FOCUS = 5.6, HAZE = .035;
const int LAMPS = 2;

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(3.2, 7.5, -9), vec3(1, .7, .4) * 900., .6);
  return bulb(vec3(-2.5, 2.6, 3.5), vec3(.3, .4, .6) * 5., .6);
}

vec3 player(vec3 p) { return vec3(turn(p.xz - vec2(-.52, 0), 1.5708), p.y).xzy; }

/** Somebody who sits and reaches for the keys. */
float seated(vec3 p) {
  float body = max(person(p + vec3(0, .34, 0), .42, 0., .34), .46 - p.y);
  vec3 q = vec3(abs(p.x), p.yz);
  body = melt(body, rod(q, vec3(.09, .53, 0), vec3(.09, .53, -.4), .1, .07), .05);
  body = melt(body, rod(q, vec3(.09, .53, -.4), vec3(.09, .06, -.36), .07, .045), .03);
  return min(body, min(rod(q, vec3(.2, 1., 0), vec3(.2, .8, -.16), .05, .04), rod(q, vec3(.2, .8, -.16), vec3(.12, .8, -.46), .04, .025)));
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  // One tall window in the far wall.
  vec3 pane = p - vec3(0, 1.95, -1.4);
  float bars = min(abs(mod(pane.x + .3, .6) - .3), abs(mod(pane.y, .62) - .31)) - .022;
  float hole = max(box(pane, vec3(.9, 1.55, .5), 0.), -max(bars, abs(pane.z) - .05));
  add(scene, max(abs(pane.z) - .12, -hole) * .9, 2.);
  add(scene, max(2.3 - abs(p.x), -p.z - 1.4), 2.);
  // An upright piano, seen from the side.
  vec3 q = p - vec3(.42, 0, 0);
  add(scene, min(box(q - vec3(.1, .62, 0), vec3(.2, .62, .74), .02), box(q - vec3(-.2, .68, 0), vec3(.16, .05, .72), .01)), 3.);
  add(scene, box(vec3(q.x + .3, q.y - .32, abs(q.z) - .66), vec3(.035, .32, .035), .01), 3.);
  add(scene, min(box(p - vec3(-.52, .42, 0), vec3(.17, .035, .28), .02), box(vec3(abs(p.x + .52) - .13, p.y - .2, abs(p.z) - .23), vec3(.02, .2, .02), .005)), 3.);
  add(scene, seated(player(p)), 4.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return Surface(vec3(.3, .17, .09) * (.55 + .5 * step(.06, fract(p.x * 4.)) * noise(p.xz * vec2(9, 1))), vec3(0), .3, .14);
  if (kind == 2.) return matt(vec3(.3, .25, .22) * (.6 + .5 * clouds(p.xy * 1.4 + p.z)));
  if (kind == 3.) return Surface(vec3(.07, .025, .015), vec3(0), .5, .08);
  return matt(dress(player(p) + vec3(0, .34, 0), vec3(.62, .035, .04), .42));
}

vec3 sky(vec3 way) { return mix(vec3(1., .66, .38), vec3(.5, .5, .5), clamp(way.y * 2., 0., 1.)) * step(way.z, 0.); }
