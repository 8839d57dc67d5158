// A kitchen at dawn. The porridge takes an hour, and she is never in a hurry.
#define GAIN 1.15
const float ZOOM = 1.85, HAZE = .003;
const int LAMPS = 3, SHADOWS = 1, BODIES = 1;

const vec3 SUN = normalize(vec3(.42, -.5, .95)); // the way it shines
const vec2 MIDDLE = vec2(-.15, 1.75), HALF = vec2(.72, .62); // of the window

Pose pose() {
  return Pose(.35, 0., 0., 0., vec3(.1 + .07 * cos(time * 2.1), 1.06, -.42 + .05 * sin(time * 2.1)), .1);
}

vec3 her(vec3 p) {
  p -= vec3(.42, 0, -1.35);
  p.xz = turn(p.xz, -.3);
  return p / .93;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(-.62 + .035 * time, 1.5, 3.5 - .05 * time);
  target = vec3(.08, 1.42, -1.8);
}

Lamp lamp(int i) {
  if (i == 0) return Lamp(vec3(-.5, 1.9, -1.9), vec3(1, .62, .3) * 2.6);
  if (i == 1) return Lamp(vec3(.6, .98, -2.), vec3(1, .35, .1) * .5 * (1. + .2 * sin(time * 11.) * sin(time * 5.)));
  return Lamp(vec3(-1.6, 2.6, 2.5), vec3(.3, .42, .7) * 3.);
}

Body body(int i) { return Body(vec3(.42, .82, -1.38), vec3(.52, 1., .58)); }

vec2 build(int who, vec3 p) {
  vec3 q = her(p);
  vec2 scene = vec2(person(q, pose()) * .93, 3);
  // Her hair is done up.
  add(scene, (length(q - vec3(0, 1.74, .07)) - .055) * .93, 4.);
  return scene;
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), 0., 1.);
  wall(hit, ray, vec3(0, 0, 1), -2.4, 2.);
  wall(hit, ray, vec3(1, 0, 0), -1.7, 5.);
  wall(hit, ray, vec3(-1, 0, 0), -1.7, 5.);
  wall(hit, ray, vec3(0, -1, 0), -2.9, 5.);
  block(hit, ray, vec3(0, .42, -2.05), vec3(1.7, .42, .35), 6.);
  block(hit, ray, vec3(0, .86, -2.03), vec3(1.72, .03, .4), 7.);
  post(hit, ray, vec3(.55, .89, -2.), .17, .2, 8.);
  block(hit, ray, vec3(-.95, .74, .3), vec3(.62, .03, .42), 7.);
  block(hit, ray, vec3(-1.4, .36, .6), vec3(.03, .36, .03), 7.);
  block(hit, ray, vec3(-.42, .36, .6), vec3(.03, .36, .03), 7.);
  ball(hit, ray, vec3(-.95, .8, .3), .085, 9.);
  ball(hit, ray, vec3(-.68, .8, .12), .07, 9.);
  post(hit, ray, vec3(-1.15, .77, .05), .05, .17, 8.);
  block(hit, ray, vec3(1.1, 1.75, -2.3), vec3(.38, .02, .14), 7.);
  for (int i = 0; i < 3; i++) post(hit, ray, vec3(.88 + .2 * float(i), 1.77, -2.3), .065, .14 + .04 * float(i % 2), i == 1 ? 9. : 8.);
}

float pane(vec2 p, float soft) {
  vec2 q = abs(p - MIDDLE) - HALF;
  float bars = min(abs(p.x - MIDDLE.x), abs(p.y - MIDDLE.y - .16)) - .018;
  return smoothstep(soft, -soft, max(q.x, q.y)) * smoothstep(-soft, soft, bars);
}

/** How much sun comes to a point through the window. */
float sunAt(vec3 p) {
  vec3 q = p - SUN * (p.z + 2.4) / SUN.z;
  return pane(q.xy, .03);
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  vec3 color = vec3(.3, .2, .13);
  if (kind == 1.) color = vec3(.28, .13, .07) * (.7 + .5 * hash(floor(p.xz * vec2(2.2, 1.4))));
  if (kind == 2.) {
    float glass = pane(p.xy, .008);
    vec2 q = p.xy - MIDDLE;
    vec3 dawn = mix(vec3(3.2, 1.5, .55), vec3(.75, .8, .95), smoothstep(-.25, .6, q.y));
    dawn += vec3(5, 2.6, .9) * exp(-length(q - vec2(-.28, -.02)) * 6.);
    dawn = mix(dawn, vec3(.45, .26, .2), smoothstep(.01, -.01, q.y + .28 - .18 * clouds(vec2(q.x * 2.4 + 4., 1))));
    vec2 edge = abs(q) - HALF;
    vec3 plaster = max(edge.x, edge.y) < .07 ? vec3(.16, .06, .035) : vec3(.36, .3, .22);
    return Surface(plaster * (1. - glass), dawn * glass, 0.);
  }
  if (kind == 3.) {
    vec3 q = her(p);
    color = dress(q, pose(), vec3(.3, .1, .07));
    if (q.y > 1.55 || (q.z > .09 && q.y > 1.5)) color = vec3(.045, .045, .05);
  }
  if (kind == 4.) color = vec3(.045, .045, .05);
  if (kind == 5.) color = vec3(.36, .3, .22);
  if (kind == 6.) color = vec3(.1, .2, .19) * (abs(fract(p.x * 1.4) - .5) > .47 ? .4 : 1.);
  if (kind == 7.) color = vec3(.33, .17, .08);
  if (kind == 8.) color = vec3(.12, .13, .14);
  if (kind == 9.) color = vec3(.75, .72, .65);
  float sun = max(dot(n, -SUN), 0.) * sunAt(p);
  return Surface(color, color * vec3(6, 3.2, 1.3) * sun, kind == 8. ? .3 : 0.);
}

/** The sun in the air, and steam over the pot. */
vec3 air(Ray ray, float end) {
  float sum = 0., last = min(end, 6.2);
  for (int i = 0; i < 9; i++) sum += sunAt(ray.from + ray.way * last * (float(i) + .5) / 9.);
  float t = (-2. - ray.from.z) / ray.way.z;
  vec2 q = (ray.from + ray.way * t).xy - vec2(.55, 1.08);
  float steam = 0.;
  if (q.y > 0. && end > t - .1) {
    float wide = .1 + .16 * q.y;
    float wisps = noise(vec2(q.x * 7. + .6 * sin(q.y * 4. - time), q.y * 3.5 - time * 1.1)) * noise(vec2(q.x * 13. + 3., q.y * 5. - time * 1.7));
    steam = smoothstep(wide, 0., abs(q.x + .05 * sin(q.y * 5. - time))) * wisps * smoothstep(0., .1, q.y) * smoothstep(1.1, .2, q.y);
  }
  return vec3(1, .58, .26) * sum * last * .003 + vec3(1.1, .9, .7) * 2. * steam;
}

vec3 sky(vec3 way) { return vec3(.11, .085, .075); }
