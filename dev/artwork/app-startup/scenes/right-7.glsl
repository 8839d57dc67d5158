// She knows the way; the light knows it too.
#define GAIN 1.05
const vec3 EYE = vec3(.2, 1.1, 6.6), LOOK = vec3(0, 1.8, 0);
const float ZOOM = 1.7, APERTURE = .035, FOCUS = 6.4, HAZE = .05;
const int LAMPS = 1;

Lamp lamp(int i) { return bulb(vec3(1.4, 6.2, -16), vec3(1, .66, .34) * 800., .5); }

vec2 build(vec3 p) {
  float ground = p.y - .04 * noise(p.xz * 1.1);
  vec2 scene = vec2(ground * .9, 1);
  vec2 cell = floor(p.xz / 1.5), wood = p.xz - (cell + .5) * 1.5 - (vec2(hash(cell), hash(cell + 5.)) - .5) * .8;
  float trunk = length(wood + .04 * sin(p.y * .7 + cell.x)) - .09 - .13 * hash(cell + 3.) + .008 * p.y;
  if (abs((cell.x + .5) * 1.5) < 1. || cell.y > 2.) trunk = .55;
  add(scene, min(trunk, .55) * .8, 2.);
  add(scene, person(p - vec3(-.05, .02, .3), .4, .13, .3), 4.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return matt(mix(vec3(.12, .07, .03), vec3(.06, .075, .03), noise(p.xz * 5.)));
  if (kind == 2.) return matt(vec3(.09, .065, .05) * (.5 + .8 * noise(vec2(atan(p.z, p.x) * 60., p.y * 2.))));
  return matt(dress(p - vec3(-.05, .02, .3), vec3(.72, .03, .04), .4));
}

vec3 sky(vec3 way) { return mix(vec3(.42, .27, .14), vec3(.06, .1, .12), clamp(way.y * 1.7, 0., 1.)); }
