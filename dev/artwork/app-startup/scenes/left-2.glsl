// Two people at a window; outside it snows.
#define SNOW .9
#define GAIN .9
const vec3 EYE = vec3(-.35, 1.35, 4.6), LOOK = vec3(0, 1.4, 0);
const float ZOOM = 3.7, APERTURE = .03, FOCUS = 4.9, HAZE = .012;
const int LAMPS = 3;

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(-.5, 2.2, -1.5), vec3(1, .58, .24) * 11., .25);
  if (i == 1) return bulb(vec3(.9, 1.2, -2.2), vec3(1, .4, .15) * 5., .2);
  return bulb(vec3(-4, 6, 5), vec3(.25, .4, .8) * 26., 1.);
}

/** Her head rests on his shoulder. */
vec3 her(vec3 p) {
  p -= vec3(-.14, -.02, -.42);
  p.xy = turn(p.xy, -.12);
  return vec3(turn(p.xz, .35), p.y).xzy / .95;
}

vec3 him(vec3 p) { return vec3(turn(p.xz - vec2(.16, -.46), -.3), p.y).xzy / 1.07; }

vec2 build(vec3 p) {
  vec3 pane = vec3(p.x, p.y - 1.42, p.z);
  float wall = max(box(p - vec3(0, 2, 0), vec3(6, 4, .12), 0.), -box(pane, vec3(.62, .72, .4), 0.));
  vec2 scene = vec2(wall, 1);
  // One large pane below, four small ones above.
  float glass = box(pane + vec3(0, .16, 0), vec3(.57, .52, .5), 0.);
  glass = min(glass, max(box(vec3(mod(pane.x, .3) - .15, pane.y - .545, pane.z), vec3(.13, .125, .5), 0.), abs(pane.x) - .57));
  add(scene, max(box(pane, vec3(.7, .8, .15), .01), -glass) * .9, 2.);
  add(scene, box(p - vec3(0, .6, .2), vec3(.82, .045, .14), .02), 2.);
  add(scene, box(p - vec3(0, .67 + .02 * sin(p.x * 7.), .2), vec3(.78, .04, .12), .035) * .8, 3.);
  add(scene, box(p - vec3(0, 1.5, -3), vec3(3, 3, .05), 0.), 4.);
  add(scene, person(her(p), .5, 0., .3) * .95, 5.);
  add(scene, person(him(p), .7, 0., 0.), 6.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return matt(vec3(.16, .19, .26) * (.75 + .4 * noise(p.xy * vec2(1.5, 22))));
  if (kind == 2.) return matt(vec3(.3, .05, .04));
  if (kind == 3.) return matt(vec3(.8, .85, .95));
  if (kind == 4.) return matt(vec3(.6, .34, .18));
  return matt(kind == 5. ? dress(her(p), vec3(.5, .04, .05), .5) : dress(him(p), vec3(.06, .07, .1), .7));
}

vec3 sky(vec3 way) { return vec3(.03, .05, .11); }
