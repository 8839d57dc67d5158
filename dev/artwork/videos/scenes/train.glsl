// The night train leaves, and one stays.
#define GAIN .95
const float ZOOM = 1.7, HAZE = .03;
const int LAMPS = 5, SHADOWS = 0, BODIES = 1;

const Pose WAITING = Pose(.42, .24, 0., 0., vec3(.27, .8, -.02), 0.);

/** How far the train has come. */
float run() { return time * time * .2 + time * .5; }

vec3 her(vec3 p) {
  p -= vec3(-.32, 0, .3);
  p.xz = turn(p.xz, -.55 + .05 * time);
  return p;
}

void aim(out vec3 eye, out vec3 target) {
  eye = vec3(-1.15 + .02 * time, 1.4, 5.2 - .1 * time);
  target = vec3(.1, 1.5, -2);
}

Lamp lamp(int i) {
  if (i == 4) return Lamp(vec3(-1.5, 3.4, -5), vec3(.5, .75, 1) * 12.);
  // The light of the windows runs along the platform, and is dark where it comes from and where it ends.
  float z = mod(float(i) * 3. + run(), 12.) - 8.;
  return Lamp(vec3(1., 1.95, z), vec3(1, .55, .22) * 6. * smoothstep(-8., -5., z) * smoothstep(4., 2., z));
}

Body body(int i) { return Body(vec3(-.32, .85, .3), vec3(.5, 1.05, .5)); }

vec2 build(int who, vec3 p) {
  vec3 q = her(p);
  vec2 scene = vec2(person(q, WAITING), 3);
  add(scene, box(q - vec3(.36, .3, .02), vec3(.07, .2, .28), .04), 4.);
  return scene;
}

void place(inout Hit hit, Ray ray) {
  wall(hit, ray, vec3(0, 1, 0), -.9, 8.);
  block(hit, ray, vec3(-4.05, -.5, -20), vec3(5, .5, 40), 1.);
  block(hit, ray, vec3(2.65, 1.6, -20), vec3(1.4, 1.5, 60), 2.);
  block(hit, ray, vec3(-2.2, 3.85, -20), vec3(1.9, .08, 30), 5.);
  for (int i = 0; i < 5; i++) post(hit, ray, vec3(-1.9, 0, 1. - 4. * float(i)), .07, 3.8, 5.);
  block(hit, ray, vec3(-1.5, 3.5, -5), vec3(.6, .03, .06), 6.);
}

Surface look(float kind, vec3 p, float far, inout vec3 n) {
  if (kind == 1.) {
    float tile = noise(floor(p.xz * 1.6));
    vec3 stone = vec3(.07, .07, .085) * (.7 + .5 * tile);
    if (abs(p.x - .62) < .08) stone = vec3(.4, .28, .05);
    n = normalize(n + vec3(noise(p.xz * 9.) - .5, 0, noise(p.xz * 9. + 5.) - .5) * .02);
    return Surface(stone, vec3(0), .45 + .25 * tile);
  }
  if (kind == 2.) {
    float z = p.z - run(), soft = .003 * far + .01, car = abs(mod(z, 12.) - 6.);
    if (car > 5.88) return matt(vec3(.01));
    vec2 q = vec2(fract(z / 1.5) - .5, p.y - 1.95);
    float pane = smoothstep(soft, -soft, max(abs(q.x) - .34, abs(q.y) - .36));
    // Behind some panes somebody sits.
    float head = min(length(q - vec2(.06, -.08)) - .1, length((q - vec2(.06, -.42)) * vec2(1, .8)) - .2);
    float taken = step(.45, hash(vec2(floor(z / 1.5), 3))) * smoothstep(soft, -soft, head);
    vec3 inside = mix(vec3(3.2, 1.8, .75) * (.75 + .4 * q.y), vec3(.2, .07, .03), taken);
    vec3 paint = abs(p.y - 1.42) < .05 ? vec3(.35, .24, .12) : vec3(.13, .015, .02);
    return Surface(paint * (1. - pane), inside * pane, .4);
  }
  if (kind == 3.) return matt(dress(her(p), WAITING, vec3(.42, .26, .12)));
  if (kind == 4.) return matt(vec3(.28, .1, .04));
  if (kind == 6.) return lit(vec3(3, 4, 5));
  return matt(vec3(.035));
}

vec3 air(Ray ray, float end) { return vec3(0); }
vec3 sky(vec3 way) { return mix(vec3(.045, .065, .12), vec3(.01, .016, .04), clamp(way.y * 3., 0., 1.)); }
