// The curtain opens. She has waited ten years for this light.
#define GAIN .85
const float ZOOM = 1.9, HAZE = .004;
const int LAMPS = 3, SHADOWS = 0, BODIES = 1;

const vec3 SPOT = vec3(-1.6, 6.4, 2.2), PLACE = vec3(0, .5, -2.6);

float open() { return smoothstep(-.6, 5.5, time); }

Pose pose() {
  float lift = smoothstep(3.2, 6.8, time);
  return Pose(.1, .34, 0., 0., mix(vec3(.24, .84, -.06), vec3(.5, 1.62, -.1), lift), -.03);
}

vec3 her(vec3 p) {
  p -= PLACE;
  p.xz = turn(p.xz, .5 - .16 * time);
  return p;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(.16 - .03 * time, 1.75, 6.2 - .17 * time);
  target = vec3(0, 1.78, -2.6);
}

Lamp lamp(int i) {
  if (i == 0) return Lamp(SPOT, vec3(1, .86, .62) * 34. * open());
  if (i == 1) return Lamp(vec3(0, 2.4, -4.6), vec3(.3, .4, 1) * 5. * open());
  return Lamp(vec3(0, 4.5, .6), vec3(1, .35, .2) * 7.);
}

Body body(int i) { return Body(PLACE + vec3(0, .98, 0), vec3(.85, 1.25, .85)); }

vec2 build(int who, vec3 p) {
  vec3 q = her(p);
  // The other arm mirrors the first.
  Pose pose = pose();
  q.x = abs(q.x);
  return vec2(person(q, pose), 3);
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 8.);
  block(hit, ray, vec3(0, -.5, -4.6), vec3(9, 1, 5), 1.);
  wall(hit, ray, vec3(0, 0, 1), -5.4, 2.);
  // Two halves of cloth.
  float t = (-1.5 - ray.from.z) / ray.way.z;
  vec3 p = ray.from + ray.way * t;
  if (abs(p.x) > 2.6 * open() + .05 * sin(p.y * 2. + time * 2.) && p.y > .5) meet(hit, t, vec3(0, 0, 1), 4.);
  for (int i = 0; i < 6; i++) {
    float x = (float(i) - 2.5) * .56 + .1 * sin(float(i) * 5.), y = .98 + .07 * sin(float(i) * 3.7);
    ball(hit, ray, vec3(x, y, 3.4), .115, 5.);
    ball(hit, ray, vec3(x, y - .36, 3.4), .235, 5.);
  }
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    float pool = smoothstep(1.15, .85, length((p.xz - PLACE.xz) * vec2(1, .9))) * open();
    vec3 wood = vec3(.2, .09, .045) * (.7 + .5 * noise(vec2(floor(p.x * 5.), p.z * .8)));
    return Surface(wood, wood * vec3(1, .86, .62) * pool * 5., .3);
  }
  if (kind == 2.) {
    vec2 q = p.xy - vec2(.35, 3.1);
    vec3 night = mix(vec3(.05, .09, .3), vec3(.01, .015, .07), clamp(p.y * .2, 0., 1.));
    float star = step(.985, hash(floor(p.xy * 9.))) * smoothstep(.3, .1, length(fract(p.xy * 9.) - .5));
    return lit((night + vec3(1.4, 1.25, .9) * smoothstep(.62, .6, length(q)) + star * .8) * open());
  }
  if (kind == 3.) return matt(dress(her(p) * vec3(sign(her(p).x), 1, 1), pose(), vec3(.75, .04, .05)));
  if (kind == 4.) {
    // Folds are narrower the further the cloth is drawn aside.
    float x = (abs(p.x) - 2.6 * open()) / (1. - .55 * open());
    float fold = x * 7. + .35 * sin(p.y * 1.3 + time) * (1. - open());
    n = normalize(vec3(-cos(fold) * .95 * sign(p.x), 0, 1));
    vec3 cloth = vec3(.55, .02, .03) * (.35 + .65 * (.5 + .5 * sin(fold)));
    return matt(p.y < .62 ? vec3(.55, .32, .08) : cloth);
  }
  return matt(vec3(.012, .008, .012));
}

/** The spotlight in the dust. */
vec3 air(Ray ray, float end) {
  return vec3(1, .84, .6) * beam(ray, SPOT, normalize(PLACE - SPOT), .1, end) * .07 * open();
}

vec3 sky(vec3 way) { return vec3(.03, .012, .014); }
