// The door opens, after eleven years.
#define GAIN .8
const vec3 EYE = vec3(.35, 1.05, 5.6), LOOK = vec3(0, 1.2, 0);
const float ZOOM = 2.35, APERTURE = .03, FOCUS = 5.6, HAZE = .03;
const int LAMPS = 2;

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(.8, 5.2, -6.5), vec3(1, .6, .28) * 620., .5);
  return bulb(vec3(-2, 2.6, 4), vec3(.25, .4, .7) * 9., .5);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  vec3 gap = p - vec3(0, 1.1, 0);
  float wall = max(abs(p.z) - .1, -box(gap, vec3(.56, 1.12, 1), 0.));
  add(scene, wall, 2.);
  add(scene, max(box(gap, vec3(.64, 1.2, .13), .01), -box(gap, vec3(.55, 1.11, 1), 0.)), 3.);
  vec3 leaf = p - vec3(-.56, 1.1, .1);
  leaf.xz = turn(leaf.xz, -1.);
  add(scene, box(leaf + vec3(.53, 0, 0), vec3(.53, 1.1, .025), .005), 3.);
  add(scene, person(p - vec3(.05, 0, -.25), .36, .05, .0), 4.);
  add(scene, box(p - vec3(.42, .2, -.2), vec3(.17, .2, .09), .03), 5.);
  add(scene, 2. - abs(p.x), 2.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return Surface(vec3(.24, .11, .05) * (.6 + .5 * step(.05, fract(p.x * 4.))), vec3(0), .35, .1);
  if (kind == 2.) return matt(p.y < .9 ? vec3(.12, .1, .1) : vec3(.2, .22, .24));
  if (kind == 3.) return matt(vec3(.5, .03, .035));
  return matt(vec3(.03));
}

vec3 sky(vec3 way) { return mix(vec3(2.2, 1.2, .55), vec3(1.2, .7, .4), clamp(way.y * 2., 0., 1.)) * step(way.z, 0.); }
