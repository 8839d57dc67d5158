// A lake before the village wakes. The ferryman has carried three generations.
#define GAIN .82
const float ZOOM = 2.1, HAZE = .026;
const int LAMPS = 2, SHADOWS = 0, BODIES = 2;

vec3 boat() { return vec3(1.25 - .24 * time, .02 + .015 * sin(time * 1.4), -.4); }
Pose pose() { return Pose(.3, 0., 0., 0., vec3(.2 + .05 * sin(time * 1.5), 1.2, -.26 + .12 * cos(time * 1.5)), .08 + .05 * cos(time * 1.5)); }

vec3 afloat(vec3 p) {
  p -= boat();
  p.xy = turn(p.xy, .012 * sin(time * 1.1));
  return p;
}

vec3 him(vec3 p) {
  p = afloat(p) - vec3(.75, .12, 0);
  p.xz = turn(p.xz, -1.5);
  return p;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(.2 - .03 * time, 1.25, 6.4 - .07 * time);
  target = vec3(-.05 - .03 * time, 1.28, 0);
}

Lamp lamp(int i) {
  if (i == 0) return Lamp(boat() + vec3(-1.35, .92, 0), vec3(1, .5, .18) * 1.5 * (1. + .1 * sin(time * 9.) * sin(time * 4.)));
  return Lamp(vec3(8, 5, -12), vec3(1, .85, .75) * 60.);
}

Body body(int i) {
  if (i == 0) return Body(boat() + vec3(0, .15, 0), vec3(2.2, .55, .6));
  return Body(boat() + vec3(.72, 1.05, 0), vec3(.95, 1.3, .7));
}

vec2 build(int who, vec3 p) {
  if (who == 0) {
    vec3 q = afloat(p);
    q.y -= .085 * q.x * q.x;
    float wide = .36 * (1. - pow(abs(q.x) / 1.95, 3.));
    float hull = box(q - vec3(0, .06, 0), vec3(1.9, .13, max(wide, .03)), .03);
    return vec2(max(hull, -box(q - vec3(0, .16, 0), vec3(1.75, .13, max(wide - .045, .01)), .02)) * .7, 5);
  }
  vec3 q = him(p);
  vec2 scene = vec2(person(q, pose()), 3);
  float r = length(q.xz);
  add(scene, max(abs(q.y - 1.84 + r * .5) - .012, r - .33) * .8, 4.);
  vec3 hand = pose().hand;
  add(scene, rod(q, hand + vec3(-.06, .75, .12), hand + vec3(.1, -1.5, -.35), .018, .018), 5.);
  return scene;
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 1.);
  vec3 bow = boat() + vec3(-1.35, 0, 0);
  post(hit, ray, bow + vec3(0, .2, 0), .012, .85, 5.);
  ball(hit, ray, bow + vec3(0, .92, 0), .075, 6.);
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    n = normalize(mix(n, waves(p, .07), 1. / (1. + far * .08)));
    return Surface(vec3(.03, .045, .055), vec3(0), .95);
  }
  if (kind == 3.) return matt(dress(him(p), pose(), vec3(.45, .05, .04)));
  if (kind == 4.) return matt(vec3(.3, .2, .1));
  if (kind == 6.) return lit(vec3(6, 3.2, 1.2));
  return matt(vec3(.09, .055, .035));
}

vec3 air(Ray ray, float end) { return vec3(0); }

vec3 sky(vec3 way) {
  vec3 light = mix(vec3(.95, .68, .55), vec3(.42, .52, .62), smoothstep(0., .42, way.y));
  float sun = length(way.xy / -way.z - vec2(.42, .2));
  if (way.z < 0.) light += vec3(1.2, .8, .5) * smoothstep(.07, .06, sun) + vec3(.4, .22, .12) * exp(-sun * 5.);
  light = mix(light, vec3(.5, .46, .5), hills(way, .34, 2.) * .75);
  light = mix(light, vec3(.33, .35, .41), hills(way, .2, 6.) * .85);
  light = mix(light, vec3(.2, .24, .29), hills(way, .085, 11.) * .9);
  return mix(light, vec3(.62, .55, .54), .75 * exp(-abs(way.y) * 22.));
}
